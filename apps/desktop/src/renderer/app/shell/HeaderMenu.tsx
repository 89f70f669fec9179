import { appSettings } from '@orvik/shared/config/app-settings';
import { AppWindow, BookOpen, Ellipsis } from 'lucide-react';
import type { ReactNode } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { Menu, MenuItem, MenuSeparator } from '../../ui/kit/Menu.tsx';
import { toast } from '../../ui/toast/toast.ts';

export interface HeaderMenuProps {
  /** What the panel shows. */
  route: string;
  /** Items that stand first. */
  children?: ReactNode;
  /** Offers the product's help about it. */
  helpFeature?: string | undefined;
}

/** The menu of a panel that is not a session: opens the same in a window of its own. */
export function HeaderMenu({ route, children, helpFeature }: HeaderMenuProps) {
  const t = useT();
  const site = appSettings.officialSiteUrl;
  const open = (url: string) => {
    bridge()
      .openUrl(url)
      .catch((error) => {
        console.error('[HeaderMenu] openUrl failed:', error);
        toast.failure(error, t('toast.failedToOpenLink'));
      });
  };
  const openWindow = () => {
    open(`${appSettings.deepLinkScheme}://${route}${route.includes('?') ? '&' : '?'}window=focused`);
  };
  return (
    <Menu
      align="end"
      trigger={
        <IconButton label={t('common.more')}>
          <Ellipsis />
        </IconButton>
      }
    >
      {children}
      {children && <MenuSeparator />}
      <MenuItem icon={<AppWindow />} onSelect={openWindow}>
        {t('sessionMenu.openInNewWindow')}
      </MenuItem>
      {helpFeature && site && (
        <>
          <MenuSeparator />
          <MenuItem icon={<BookOpen />} onSelect={() => open(site)}>
            {t('common.learnMore')}
          </MenuItem>
        </>
      )}
    </Menu>
  );
}
