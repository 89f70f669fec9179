/*
 * Offers a menu of views to go to, below any entries passed in as children. A view is listed only
 * if its parsed route can be placed, and without navigation the whole button is gone, children
 * included.
 */
import { Ellipsis, Folder, LayoutTemplate, Timer, Zap } from 'lucide-react';
import { type ReactNode, useContext } from 'react';
import { NavigationContext } from '../../app/navigation/context.ts';
import { placeRoute } from '../../app/navigation/place-route.ts';
import { parseRoute } from '../../app/navigation/routes.ts';
import { useT } from '../../ui/i18n.ts';
import { Menu, MenuItem } from '../../ui/kit/Menu.tsx';

/**
 * The order here is the order in the menu. `as const` keeps the routes literal, so that
 * `sidebar.${route}` is typed as a known key such as 'sidebar.skills'; a new view needs a text
 * under its key.
 */
const VIEWS = [
  { route: 'skills', icon: <Zap /> },
  { route: 'projects', icon: <Folder /> },
  { route: 'pages', icon: <LayoutTemplate /> },
  { route: 'automations', icon: <Timer /> },
] as const;

/** Leads to what the agent can be given; nothing where there is nowhere to go. */
export function MoreMenu({ children }: { children?: ReactNode }) {
  const t = useT();
  const navigation = useContext(NavigationContext);
  if (!navigation) return null;
  return (
    <Menu
      side="top"
      trigger={
        <button type="button" className="icon-button" aria-label={t('common.more')} title={t('common.more')}>
          <Ellipsis />
        </button>
      }
    >
      {children}
      {VIEWS.filter(({ route }) => placeRoute(parseRoute(route), false)).map(({ route, icon }) => (
        <MenuItem key={route} icon={icon} onSelect={() => navigation.navigate(route)}>
          {t(`sidebar.${route}`)}
        </MenuItem>
      ))}
    </Menu>
  );
}
