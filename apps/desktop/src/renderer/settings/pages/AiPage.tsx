/*
 * Puts together the settings page for models: the connections, the defaults for chats and
 * workspaces, two performance switches and token optimization. The connections and workspaces come
 * from the app shell and are handed down, while each switch is described by a constant that says
 * how to load and save it.
 */
import { useAppShell } from '../../app/session/shell-context.ts';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { SettingsToggleRow } from '../primitives/SettingsRow.tsx';
import { SettingsCard, SettingsSection } from '../primitives/SettingsSection.tsx';
import { type Setting, useSetting } from '../use-setting.ts';
import { ChatDefaults } from './ChatDefaults.tsx';
import { Connections } from './Connections.tsx';
import { TokenOptimization } from './TokenOptimization.tsx';
import { WorkspaceOverrides } from './WorkspaceOverrides.tsx';

/**
 * The bridge is looked up inside the functions, at each load or save, so importing this module
 * doesn't need it yet.
 */
const LARGE_CONTEXT: Setting<boolean> = {
  initial: false,
  load: () => bridge().getEnable1MContext(),
  save: (enabled) => bridge().setEnable1MContext(enabled),
};
const LONG_CACHE: Setting<boolean> = {
  initial: false,
  load: () => bridge().getExtendedPromptCache(),
  save: (enabled) => bridge().setExtendedPromptCache(enabled),
};

/** Connections to models, and what new chats begin with. */
export function AiPage() {
  // Where there is no shell both lists are empty. The sections for defaults are then left out,
  // since they would have no connection to choose from, but the rest of the page still shows.
  const { llmConnections = [], workspaces = [] } = useAppShell() ?? {};
  return (
    <>
      <Connections connections={llmConnections} />
      {llmConnections.length > 0 && (
        <>
          <ChatDefaults connections={llmConnections} />
          <WorkspaceOverrides workspaces={workspaces} connections={llmConnections} />
        </>
      )}
      <Performance />
      <TokenOptimization />
    </>
  );
}

/**
 * Two independent switches, each loaded and saved through its own setting. Each translated name
 * serves twice: it labels the row and tells useSetting what the setting is called.
 */
function Performance() {
  const t = useT();
  const contextName = t('settings.ai.extendedContext');
  const cacheName = t('settings.ai.extendedPromptCache');
  const [hasLargeContext, setLargeContext] = useSetting(LARGE_CONTEXT, contextName);
  const [hasLongCache, setLongCache] = useSetting(LONG_CACHE, cacheName);
  return (
    <SettingsSection title={t('settings.ai.performance')} description={t('settings.ai.performanceDesc')}>
      <SettingsCard>
        <SettingsToggleRow
          label={contextName}
          description={t('settings.ai.extendedContextDesc')}
          checked={hasLargeContext}
          onCheckedChange={setLargeContext}
        />
        <SettingsToggleRow
          label={cacheName}
          description={t('settings.ai.extendedPromptCacheDesc')}
          checked={hasLongCache}
          onCheckedChange={setLongCache}
        />
      </SettingsCard>
    </SettingsSection>
  );
}
