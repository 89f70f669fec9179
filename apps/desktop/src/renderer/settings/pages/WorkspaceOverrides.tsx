/*
 * Lets each local workspace replace the app's connection, model and thinking level with its own.
 * Each row loads its workspace's settings through `useWorkspaceSettings`, sums up the overrides
 * while closed and shows three selects when open. An override that is absent means the app's value
 * applies, and choosing to inherit saves null. The model choices follow the connection in effect,
 * so changing the connection may also clear the model.
 */
import type { LlmConnectionWithStatus } from '@orvik/shared/config/llm-connections';
import { getModelDisplayName } from '@orvik/shared/config/models';
import type { Workspace } from '@orvik/shared/config/stored-config';
import { ChevronDown } from 'lucide-react';
import { useId, useState } from 'react';
import { getThinkingOptions } from '../../chat/composer/ModelPicker.tsx';
import { useT } from '../../ui/i18n.ts';
import { modelOptionsForConnection } from '../connections/model-options.ts';
import { SettingsCard, SettingsSection } from '../primitives/SettingsSection.tsx';
import { SettingsSelectRow } from '../primitives/SettingsSelectRow.tsx';
import { useWorkspaceSettings } from '../use-workspace-settings.ts';
import { getConnectionOptions, getModelChoice } from './ChatDefaults.tsx';

export interface WorkspaceOverridesProps {
  workspaces: readonly Workspace[];
  connections: readonly LlmConnectionWithStatus[];
}

/** What single workspaces do differently. Those on other servers have their settings there. */
export function WorkspaceOverrides({ workspaces, connections }: WorkspaceOverridesProps) {
  const t = useT();
  const local = workspaces.filter(({ remoteServer }) => !remoteServer);
  // Leaves out the whole section, heading included, when there is no local workspace.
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

/** Chosen to take an override away; no connection, model or level is called so. */
const INHERIT = ':inherit';

/**
 * Holds one workspace's folded state and settings. The hooks are called per workspace, which is
 * why this is a component and not part of the loop in the parent.
 */
function WorkspaceRow({
  workspace,
  connections,
}: { workspace: Workspace } & Pick<WorkspaceOverridesProps, 'connections'>) {
  const t = useT();
  const panelId = useId();
  const [isOpen, setOpen] = useState(false);
  const [settings, saveSetting] = useWorkspaceSettings(workspace.id);
  // Missing settings are read as an empty object, so the row then looks like one without
  // overrides.
  const { defaultLlmConnection, model, thinkingLevel } = settings ?? {};
  // The connection in effect: the workspace's own, else the app's default. A slug that is no
  // longer in the list also falls back to the default, and with neither the result is undefined.
  const connection =
    connections.find(({ slug }) => slug === defaultLlmConnection) ?? connections.find(({ isDefault }) => isDefault);
  const names = {
    defaultLlmConnection: t('settings.ai.workspaceConnectionOverride'),
    model: t('settings.ai.workspaceModelOverride'),
    thinkingLevel: t('settings.ai.workspaceThinkingOverride'),
  };
  // Translates the select's marker for inheriting into null; other choices are saved as they are.
  // The key also picks the label that goes along with the save.
  const save = (key: keyof typeof names, choice: string) =>
    saveSetting(key, choice === INHERIT ? null : choice, names[key]);
  const chooseConnection = async (slug: string) => {
    // When inheriting, the next connection is the app's default, so the model is checked against
    // what will really be used.
    const next = connections.find((each) => (slug === INHERIT ? each.isDefault : each.slug === slug));
    // Worked out before the first save, from the model this render knows.
    const isOffered = modelOptionsForConnection(next).some(({ value }) => value === model);
    // The writes run one after the other. If the workspace has model `m1` and the new connection
    // offers it, only the connection is saved; if not, a second save sets the model to null.
    await save('defaultLlmConnection', slug);
    // Another provider doesn't know the model.
    if (model && !isOffered) await save('model', INHERIT);
  };

  const inherit = { value: INHERIT, label: t('settings.ai.inheritFromApp') };
  const modelChoice = getModelChoice(connection, model);
  // Parts without an override are falsy and dropped. With only a model and a level set, the line
  // has those two with one separator; with nothing set, it says that the defaults are used.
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
            options={[inherit, ...getConnectionOptions(connections)]}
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
            options={[inherit, ...getThinkingOptions()]}
          />
        </div>
      )}
    </>
  );
}
