import type { LlmConnectionWithStatus } from '@orvik/shared/config/llm-connections';
import { getModelDisplayName } from '@orvik/shared/config/models';
import type { Workspace } from '@orvik/shared/config/stored-config';
import type { WorkspaceSettings } from '@orvik/shared/protocol/areas/workspaces';
import { ChevronDown } from 'lucide-react';
import { useEffect, useId, useState } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { modelOptionsForConnection } from '../connections/model-options.ts';
import { SettingsCard, SettingsSection } from '../primitives/SettingsSection.tsx';
import { SettingsSelectRow } from '../primitives/SettingsSelectRow.tsx';
import { reportFailedSave } from '../use-setting.ts';
import { getModelChoice, useConnectionOptions, useThinkingOptions } from './ChatDefaults.tsx';

export interface WorkspaceOverridesProps {
  workspaces: readonly Workspace[];
  connections: readonly LlmConnectionWithStatus[];
}

/** What single workspaces do differently. Those on other servers have their settings there. */
export function WorkspaceOverrides({ workspaces, connections }: WorkspaceOverridesProps) {
  const t = useT();
  const local = workspaces.filter(({ remoteServer }) => !remoteServer);
  if (local.length === 0) return null;
  return (
    <SettingsSection title={t('settings.ai.workspaceOverrides')} description={t('settings.ai.workspaceOverridesDesc')}>
      <SettingsCard>
        {local.map((workspace) => (
          <WorkspaceRow key={workspace.id} workspace={workspace} connections={connections} />
        ))}
      </SettingsCard>
    </SettingsSection>
  );
}

type Overrides = Pick<WorkspaceSettings, 'defaultLlmConnection' | 'model' | 'thinkingLevel'>;

/** Chosen to take an override away; no connection, model or level is called so. */
const INHERIT = ':inherit';

function WorkspaceRow({
  workspace,
  connections,
}: { workspace: Workspace } & Pick<WorkspaceOverridesProps, 'connections'>) {
  const t = useT();
  const panelId = useId();
  const [isOpen, setOpen] = useState(false);
  const [overrides, setOverrides] = useState<Overrides>({});
  useEffect(() => {
    let isCurrent = true;
    bridge()
      .getWorkspaceSettings(workspace.id)
      .then(
        (settings) => isCurrent && settings && setOverrides(settings),
        (error) => console.error('[Settings] Failed to load the settings of a workspace:', error),
      );
    return () => {
      isCurrent = false;
    };
  }, [workspace.id]);

  const { defaultLlmConnection, model, thinkingLevel } = overrides;
  const connection =
    connections.find(({ slug }) => slug === defaultLlmConnection) ?? connections.find(({ isDefault }) => isDefault);
  const names = {
    defaultLlmConnection: t('settings.ai.workspaceConnectionOverride'),
    model: t('settings.ai.workspaceModelOverride'),
    thinkingLevel: t('settings.ai.workspaceThinkingOverride'),
  };
  const save = async (key: keyof Overrides, choice: string) => {
    const value = choice === INHERIT ? null : choice;
    setOverrides((before) => ({ ...before, [key]: value ?? undefined }));
    try {
      await bridge().updateWorkspaceSetting(workspace.id, key, value);
    } catch (error) {
      setOverrides((before) => ({ ...before, [key]: overrides[key] }));
      reportFailedSave(names[key], error);
    }
  };
  const chooseConnection = async (slug: string) => {
    const next = connections.find((each) => (slug === INHERIT ? each.isDefault : each.slug === slug));
    const isOffered = modelOptionsForConnection(next).some(({ value }) => value === model);
    await save('defaultLlmConnection', slug);
    // Another provider doesn't know the model.
    if (model && !isOffered) await save('model', INHERIT);
  };

  const connectionOptions = useConnectionOptions(connections);
  const thinkingOptions = useThinkingOptions();
  const inherit = { value: INHERIT, label: t('settings.ai.inheritFromApp') };
  const modelChoice = getModelChoice(connection);
  const summary = [
    defaultLlmConnection && connection?.name,
    model && getModelDisplayName(model),
    thinkingLevel && t(`thinking.${thinkingLevel}`),
  ];
  return (
    <>
      <button
        type="button"
        className="row settings-button"
        data-layout="settings-row"
        aria-expanded={isOpen}
        aria-controls={panelId}
        onClick={() => setOpen(!isOpen)}
      >
        <span className="fill">
          <span className="block truncate">{workspace.name}</span>
          <span className="settings-description">
            {summary.filter(Boolean).join(' · ') || t('settings.ai.usingDefaults')}
          </span>
        </span>
        <ChevronDown className="settings-chevron" />
      </button>
      {isOpen && (
        <div id={panelId} className="settings-nested">
          <SettingsSelectRow
            label={t('settings.ai.connection')}
            value={defaultLlmConnection ?? INHERIT}
            onValueChange={(slug) => void chooseConnection(slug)}
            options={[inherit, ...connectionOptions]}
          />
          <SettingsSelectRow
            label={t('settings.ai.model')}
            searchable={modelChoice.searchable}
            value={model ?? INHERIT}
            onValueChange={(id) => void save('model', id)}
            options={[inherit, ...modelChoice.options]}
          />
          <SettingsSelectRow
            label={t('settings.ai.thinking')}
            value={thinkingLevel ?? INHERIT}
            onValueChange={(level) => void save('thinkingLevel', level)}
            options={[inherit, ...thinkingOptions]}
          />
        </div>
      )}
    </>
  );
}
