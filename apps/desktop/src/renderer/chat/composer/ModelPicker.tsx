/*
 * Lets the user pick a model from the given connections, set the thinking level and switch image
 * support for a model. Each connection becomes a group of choices that the list knows by a joined
 * id; on selection the id is looked up again and goes to the owner as model and connection slug.
 * The picker's own state is just whether it is open, so a new model or level shows once the owner
 * passes it back in. Image support takes another path: it is saved with the connection through the
 * bridge.
 */
import {
  type LlmConnection,
  type LlmConnectionWithStatus,
  setModelSupportsImages,
} from '@orvik/shared/config/llm-connections';
import { THINKING_LEVEL_IDS, type ThinkingLevel } from '@orvik/shared/config/thinking-levels';
import { ChevronDown, Image, ImageOff, Settings } from 'lucide-react';
import { type ReactNode, useContext, useState } from 'react';
import { NavigationContext } from '../../app/navigation/context.ts';
import { bridge } from '../../ui/bridge.ts';
import { t, tOr, useT } from '../../ui/i18n.ts';
import { Chip, IconButton } from '../../ui/kit/Button.tsx';
import { type Option, Select } from '../../ui/kit/Choice.tsx';
import { PickerList } from '../../ui/kit/Picker.tsx';
import { Popover } from '../../ui/kit/Popover.tsx';
import { toast } from '../../ui/toast/toast.ts';
import { returnToComposer } from './focus-input.ts';
import { canToggleImages, getModelChoices, MANY_MODELS, type ModelChoice } from './model-choice.ts';
import { ProviderLogo } from './ProviderLogo.tsx';

export interface ModelPickerProps {
  current: ModelChoice | undefined;
  /** Those that the session can still use. */
  connections: readonly LlmConnectionWithStatus[];
  onModelChange: (modelId: string, connectionSlug: string) => void;
  thinkingLevel: ThinkingLevel;
  onThinkingLevelChange: (level: ThinkingLevel) => void;
  /** How full the context is. */
  contextUsage?: ReactNode;
  sessionId?: string | undefined;
  disabled?: boolean | undefined;
}

/** Which model answers, and how long it thinks before. */
export function ModelPicker(props: ModelPickerProps) {
  const { current, connections, onModelChange, sessionId, disabled, contextUsage } = props;
  const t = useT();
  // Empty where no navigation is provided; the settings button is then left out, and the rest of
  // the picker works as usual.
  const navigation = useContext(NavigationContext);
  const [isOpen, setOpen] = useState(false);
  const groups = connections.map((connection) => ({ connection, choices: getModelChoices(connection) }));
  // Serves two ends: finding the choice for a picked id, and the count that hides the search field
  // while there are fewer than MANY_MODELS across all connections.
  const all = groups.flatMap(({ choices }) => choices);
  const openSettings = () => {
    setOpen(false);
    navigation?.navigate('settings/ai');
  };

  return (
    <Popover
      open={isOpen}
      onOpenChange={setOpen}
      side="top"
      align="end"
      className="menu w-80"
      aria-label={t('common.model')}
      onCloseAutoFocus={returnToComposer(sessionId)}
      trigger={
        <Chip
          className="model-chip"
          disabled={disabled}
          aria-label={`${t('common.model')}: ${current?.name ?? t('common.unavailable')}`}
        >
          {current && <ProviderLogo connection={current.connection} />}
          <span className="truncate">{current?.name ?? t('chat.connectionUnavailable')}</span>
          <ChevronDown className="caret" />
        </Chip>
      }
    >
      <PickerList
        groups={groups.map(({ connection, choices }) => ({
          heading: groups.length > 1 ? connection.name : t('chat.modelPicker.modelsSection'),
          items: choices.map((choice) => ({
            id: toChoiceId(choice),
            label: choice.name,
            description: describeChoice(choice),
            keywords: [choice.modelId, connection.name],
            icon: <ProviderLogo connection={connection} />,
            trailing: canToggleImages(connection) && <ImageToggle choice={choice} />,
          })),
        }))}
        selectedIds={current ? [toChoiceId(current)] : []}
        isSearchHidden={all.length < MANY_MODELS}
        emptyText={t('chat.noResults')}
        onSelect={(id) => {
          // The popover closes even when the id matches no choice, and then no change is
          // announced. The slug goes along with the model because two connections can offer the
          // same one.
          const choice = all.find((each) => toChoiceId(each) === id);
          setOpen(false);
          if (choice) onModelChange(choice.modelId, choice.connection.slug);
        }}
        footer={
          <span className="grid flex-1 gap-2">
            {contextUsage && (
              <span className="flex gap-2">
                <span className="fill">{t('chat.modelPicker.contextSection')}</span>
                {contextUsage}
              </span>
            )}
            <span className="flex items-center gap-2">
              <ThinkingSelect {...props} />
              {navigation && (
                <IconButton label={t('chat.modelPicker.openAiSettings')} onClick={openSettings}>
                  <Settings />
                </IconButton>
              )}
            </span>
          </span>
        }
      />
    </Popover>
  );
}

function ThinkingSelect({ current, thinkingLevel, onThinkingLevelChange }: ModelPickerProps) {
  const t = useT();
  const { thinkingAlwaysOn, supportsThinking } = current?.definition ?? {};
  // A model that always thinks loses the 'off' entry. If the level is still 'off', the select
  // shows 'low' in its place, but the owner isn't told: its value stays 'off' until the user picks
  // another.
  const levels = THINKING_LEVEL_IDS.filter((level) => level !== 'off' || !thinkingAlwaysOn);
  // Only an explicit false disables the select; a model without a definition counts as able to
  // think. The disabled select shows 'off' and therefore gets the full list, where 'off' is sure
  // to be found.
  const isUnavailable = supportsThinking === false;
  return (
    <>
      <span className="fill">{t('chat.modelPicker.thinkingSection')}</span>
      <Select
        aria-label={t('chat.modelPicker.thinkingSection')}
        disabled={isUnavailable}
        value={isUnavailable ? 'off' : thinkingLevel === 'off' && thinkingAlwaysOn ? 'low' : thinkingLevel}
        onValueChange={onThinkingLevelChange}
        options={getThinkingOptions(isUnavailable ? THINKING_LEVEL_IDS : levels)}
      />
    </>
  );
}

/**
 * The texts are looked up on each call, so a caller that keeps the list also keeps its language.
 */
export function getThinkingOptions(levels: readonly ThinkingLevel[] = THINKING_LEVEL_IDS): Option<ThinkingLevel>[] {
  return levels.map((level) => ({
    value: level,
    label: t(`thinking.${level}`),
    description: t(`thinking.${level}Desc`),
  }));
}

/**
 * Slug 'work' and model 'm1' give 'work:m1'. The rows, the mark on the current one and the lookup
 * on selection must all build the id here, or they no longer match. It is compared whole and not
 * split, so a colon in a model's id does no harm.
 */
function toChoiceId({ connection, modelId }: ModelChoice): string {
  return `${connection.slug}:${modelId}`;
}

function describeChoice({ definition, isConnectionDefault }: ModelChoice): string | undefined {
  const { description, descriptionKey } = definition ?? {};
  // Comes first, so the connection's default shows this text even when its model has a description
  // of its own.
  if (isConnectionDefault) return t('chat.connectionDefault');
  return descriptionKey ? tOr(descriptionKey, description ?? '') : description;
}

/** Says whether the model takes images, and changes it; the row around it stays as it is. */
function ImageToggle({ choice: { connection, modelId, supportsImages } }: { choice: ModelChoice }) {
  const t = useT();
  return (
    <IconButton
      isSmall
      label={t(supportsImages ? 'chat.modelPicker.supportsImagesOn' : 'chat.modelPicker.supportsImagesOff')}
      aria-pressed={supportsImages}
      onClick={(event) => {
        // Were the click to bubble up, the row could take it as a pick, which changes the model
        // and closes the popover. Keys are held back for the same reason.
        event.stopPropagation();
        // The promise can be left alone, since the function catches its own failures and tells the
        // user.
        void saveImageSupport(connection, modelId, !supportsImages);
      }}
      onKeyDown={(event) => event.stopPropagation()}
    >
      {supportsImages ? <Image className="icon-small" /> : <ImageOff className="icon-small" />}
    </IconButton>
  );
}

/** The window learns of the change from the server. */
export async function saveImageSupport(
  { isAuthenticated: _isAuthenticated, isDefault: _isDefault, ...connection }: LlmConnectionWithStatus,
  modelId: string,
  supportsImages: boolean,
): Promise<void> {
  // Shared by the two ways to fail: a reply without success, and an exception from the change or
  // the call.
  const fail = (error: unknown) => {
    console.error('Failed to toggle model vision:', error);
    toast.error(t('chat.modelPicker.toggleVisionFailed'));
  };
  try {
    // The two status fields were split off in the parameter list, so that they aren't saved as
    // part of the connection.
    const changed: LlmConnection = setModelSupportsImages(connection, modelId, supportsImages);
    const { success, error } = await bridge().saveLlmConnection(changed);
    if (!success) fail(error);
  } catch (error) {
    fail(error);
  }
}
