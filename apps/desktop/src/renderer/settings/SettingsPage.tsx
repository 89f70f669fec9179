/*
 * Shows the settings page whose id equals the given name, below a header with its title. The name
 * is looked up in the registry and the id found there in PAGES; if either has no match, the panel
 * says that the page is unavailable.
 */
import type { ComponentType } from 'react';
import { SETTINGS_PAGES, type SettingsPageId } from '../../shared/settings-registry.ts';
import { PanelHeader } from '../chat/display/PanelHeader.tsx';
import { useT } from '../ui/i18n.ts';
import { EmptyPanel } from '../ui/kit/Surface.tsx';
import { AiPage } from './pages/AiPage.tsx';
import { AppearancePage } from './pages/AppearancePage.tsx';
import { AppPage } from './pages/AppPage.tsx';
import { WorkspacePage } from './pages/WorkspacePage.tsx';

/**
 * Partial, because a registered page may lack a component: it then keeps its own title above the
 * empty panel.
 */
const PAGES: Partial<Record<SettingsPageId, ComponentType>> = {
  app: AppPage,
  ai: AiPage,
  appearance: AppearancePage,
  workspace: WorkspacePage,
};

/** A page of the settings, with its header: fills a panel. */
export function SettingsPage({ subpage }: { subpage: string }) {
  const t = useT();
  const page = SETTINGS_PAGES.find(({ id }) => id === subpage);
  const Content = page && PAGES[page.id];
  return (
    <>
      <PanelHeader title={t(page?.labelKey ?? 'sidebar.settings')} />
      {Content ? (
        // Each page begins at its top.
        <div key={subpage} className="scroll">
          <div className="page">
            <Content />
          </div>
        </div>
      ) : (
        <EmptyPanel title={t('common.unavailable')} />
      )}
    </>
  );
}
