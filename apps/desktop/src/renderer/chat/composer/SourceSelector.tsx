/*
 * Shows the chosen sources on a chip and lets the user switch each one in a searchable list. The
 * component holds no choice of its own: the slugs come in as a prop, a selection builds a new
 * array for the callback, and the chip changes when the parent passes that array back.
 */
import type { LoadedSource } from '@orvik/shared/ports/sources';
import { Database } from 'lucide-react';
import { useT } from '../../ui/i18n.ts';
import { SourceIcon } from '../../ui/icons/EntityIcon.tsx';
import { Chip } from '../../ui/kit/Button.tsx';
import { PickerList } from '../../ui/kit/Picker.tsx';
import { Popover } from '../../ui/kit/Popover.tsx';
import { returnToComposer } from './focus-input.ts';

/**
 * With five sources chosen, the chip shows three icons and "+2".
 */
const MAX_ICONS = 3;

export interface SourceSelectorProps {
  sources: readonly LoadedSource[];
  enabledSourceSlugs: readonly string[];
  onSourcesChange: (slugs: string[]) => void;
  workspaceId: string;
  sessionId?: string | undefined;
  disabled?: boolean | undefined;
  isCompact?: boolean | undefined;
}

/** Which of the workspace's sources the agent may use. */
export function SourceSelector(props: SourceSelectorProps) {
  const { sources, enabledSourceSlugs, onSourcesChange, workspaceId, sessionId, disabled, isCompact } = props;
  const t = useT();
  // Follows the order of the sources, not that in which they were enabled. A slug without a loaded
  // source drops out, so the label and the icons don't count it.
  const chosen = sources.filter(({ config }) => enabledSourceSlugs.includes(config.slug));
  const names = chosen.map(({ config }) => config.name);
  const count = t('chat.sourcesCount', { count: names.length });
  // One name is always written out. Two are written out only on the wide chip, as "Linear, Stock
  // database"; the compact chip shows the count from two on, the wide one from three on.
  const label =
    names.length === 0
      ? t(isCompact ? 'chat.sourcesTooltip' : 'chat.chooseSources')
      : names.length === 1 || (names.length === 2 && !isCompact)
        ? names.join(', ')
        : count;
  // Starts from the enabled slugs, not from the chosen sources, so a slug whose source isn't
  // loaded survives a change to another. A new slug goes to the end, and the given array is left
  // unchanged.
  const toggle = (slug: string) =>
    onSourcesChange(
      enabledSourceSlugs.includes(slug)
        ? enabledSourceSlugs.filter((each) => each !== slug)
        : [...enabledSourceSlugs, slug],
    );

  return (
    <Popover
      side="top"
      className="menu w-72"
      aria-label={t('chat.sourcesTooltip')}
      onCloseAutoFocus={returnToComposer(sessionId)}
      trigger={
        <Chip
          className="source-chip"
          disabled={disabled}
          title={t('chat.sourcesTooltip')}
          aria-label={names.length > 0 ? `${t('chat.sourcesTooltip')}: ${names.join(', ')}` : undefined}
          data-tutorial={isCompact ? undefined : 'source-selector-button'}
        >
          {chosen.length === 0 && <Database />}
          {chosen.length > 0 && (
            <span className="source-icons">
              {chosen.slice(0, MAX_ICONS).map((source) => (
                <SourceIcon key={source.config.slug} source={source} workspaceId={workspaceId} size={14} />
              ))}
              {chosen.length > MAX_ICONS && <small>+{chosen.length - MAX_ICONS}</small>}
            </span>
          )}
          <span className="truncate">{label}</span>
        </Chip>
      }
    >
      <PickerList
        groups={[
          {
            items: sources.map((source, index) => ({
              id: source.config.slug,
              label: source.config.name,
              icon: <SourceIcon source={source} workspaceId={workspaceId} />,
              tutorialId: index === 0 ? 'source-dropdown-item-first' : undefined,
            })),
          },
        ]}
        selectedIds={enabledSourceSlugs}
        onSelect={toggle}
        searchPlaceholder="Search sources..."
        emptyText={
          sources.length > 0 ? (
            'No matching sources.'
          ) : (
            <>
              No sources configured.
              <br />
              Add sources in Settings.
            </>
          )
        }
      />
    </Popover>
  );
}
