/*
 * Renders the selects for the connection, model and thinking level that chats start with, and
 * builds the option lists for connections and models, which are exported for use elsewhere. The
 * shown connection and model are read from the connections passed in, not from local state, so a
 * change appears once the parent passes the updated list. The thinking level is a setting of its
 * own.
 */
import type { LlmConnectionWithStatus } from '@orvik/shared/config/llm-connections';
import { getModelDisplayName } from '@orvik/shared/config/models';
import type { ThinkingLevel } from '@orvik/shared/config/thinking-levels';
import { getThinkingOptions } from '../../chat/composer/ModelPicker.tsx';
import { MANY_MODELS } from '../../chat/composer/model-choice.ts';
import { ProviderLogo } from '../../chat/composer/ProviderLogo.tsx';
import { bridge } from '../../ui/bridge.ts';
import { tOr, useT } from '../../ui/i18n.ts';
import type { Option } from '../../ui/kit/Choice.tsx';
import { modelOptionsForConnection } from '../connections/model-options.ts';
import { expectSuccess, saveConnection } from '../connections/save-connection.ts';
import { SettingsCard, SettingsSection } from '../primitives/SettingsSection.tsx';
import { SettingsSelectRow } from '../primitives/SettingsSelectRow.tsx';
import { reportFailedSave, type Setting, useSetting } from '../use-setting.ts';

const THINKING: Setting<ThinkingLevel> = {
  initial: 'medium',
  load: () => bridge().getDefaultThinkingLevel(),
  save: (level) => bridge().setDefaultThinkingLevel(level),
};

/** What chats begin with where their workspace says nothing else. */
export function ChatDefaults({ connections }: { connections: readonly LlmConnectionWithStatus[] }) {
  const t = useT();
  const names = { connection: t('settings.ai.connection'), model: t('settings.ai.model') };
  const [thinking, setThinking] = useSetting(THINKING, t('settings.ai.thinking'));
  // The connection marked as default, or else the first. With an empty list it is undefined, and
  // choosing a model then saves nothing.
  const current = connections.find(({ isDefault }) => isDefault) ?? connections[0];
  // Takes a save already under way and only handles its failure, reported under the name of the
  // row. Without the catch the rejection would go unhandled.
  const save = (name: string, action: Promise<void>) => {
    action.catch((error) => reportFailedSave(name, error));
  };
  return (
    <SettingsSection title={t('settings.ai.defaultSection')} description={t('settings.ai.defaultSectionDesc')}>
      <SettingsCard>
        <SettingsSelectRow
          label={names.connection}
          description={t('settings.ai.connectionDesc')}
          value={current?.slug}
          onValueChange={(slug) => save(names.connection, expectSuccess(bridge().setDefaultLlmConnection(slug)))}
          options={getConnectionOptions(connections)}
        />
        <SettingsSelectRow
          label={names.model}
          description={t('settings.ai.modelDesc')}
          {...getModelChoice(current, current?.defaultModel)}
          value={current?.defaultModel}
          onValueChange={(model) => current && save(names.model, saveConnection(current, { defaultModel: model }))}
        />
        <SettingsSelectRow
          label={t('settings.ai.thinking')}
          description={t('settings.ai.thinkingDesc')}
          value={thinking}
          onValueChange={setThinking}
          options={getThinkingOptions()}
        />
      </SettingsCard>
    </SettingsSection>
  );
}

/**
 * The slug is the value, since it is what setDefaultLlmConnection takes; the name is only for
 * display.
 */
export function getConnectionOptions(connections: readonly LlmConnectionWithStatus[]): Option[] {
  return connections.map((connection) => ({
    value: connection.slug,
    label: connection.name,
    icon: <ProviderLogo connection={connection} />,
  }));
}

/**
 * Options of a select for the connection's models, with a search field when they are many. The chosen one is among them
 * even when the connection doesn't list it.
 */
export function getModelChoice(
  connection: LlmConnectionWithStatus | undefined,
  chosen: string | undefined,
): { options: Option[]; searchable: boolean } {
  // A description with a key is translated, with the plain text handed over as the fallback;
  // without a key the text is used as it is.
  const options: Option[] = modelOptionsForConnection(connection).map(
    ({ value, label, description, descriptionKey }) => ({
      value,
      label,
      description: descriptionKey ? tOr(descriptionKey, description) : description,
    }),
  );
  // A select can't show a value that isn't among its options. If the connection lists a and b
  // while c is chosen, the result is c, a, b; if a is chosen, the list stays as it is.
  if (chosen && !options.some(({ value }) => value === chosen)) {
    options.unshift({ value: chosen, label: getModelDisplayName(chosen) });
  }
  // Counted after the chosen model was added, so a list one short of MANY_MODELS gets the search
  // field when an unlisted model joins it.
  return { options, searchable: options.length >= MANY_MODELS };
}
