/*
 * Shows the current permission mode on a chip and opens a list to change it. Chip and list are
 * built once and put into either a sheet or a popover, so the two differ in their frame and a few
 * details, not in behaviour. A picked mode goes to the owner and shows once it returns as a prop;
 * the only state here is whether the list is open.
 */
import {
  availablePermissionModes,
  type PermissionMode,
  toCanonicalPermissionMode,
} from '@orvik/shared/agent/mode-types';
import { ChevronDown, CircleAlert, Compass, Repeat, ShieldCheck } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useHotkeys } from '../../ui/hotkeys/HotkeyProvider.tsx';
import { useT } from '../../ui/i18n.ts';
import { Keys } from '../../ui/kit/Badge.tsx';
import { Chip } from '../../ui/kit/Button.tsx';
import { PickerList } from '../../ui/kit/Picker.tsx';
import { Popover } from '../../ui/kit/Popover.tsx';
import { Sheet } from '../../ui/kit/Sheet.tsx';
import { returnToComposer } from './focus-input.ts';

/**
 * The Record type asks for an entry per mode, so a mode added without an icon fails to compile.
 */
export const MODE_ICONS: Readonly<Record<PermissionMode, ReactNode>> = {
  safe: <Compass />,
  ask: <CircleAlert className="tone-info" />,
  guarded: <ShieldCheck className="tone-success" />,
  'allow-all': <Repeat className="tone-accent" />,
};

export interface PermissionModePickerProps {
  permissionMode: PermissionMode;
  onPermissionModeChange: (mode: PermissionMode) => void;
  sessionId?: string | undefined;
  /** A short name, and a sheet in place of the popover. */
  isCompact?: boolean | undefined;
}

/** How much the agent may do on its own. */
export function PermissionModePicker(props: PermissionModePickerProps) {
  const { permissionMode, onPermissionModeChange, sessionId, isCompact } = props;
  const t = useT();
  const [isOpen, setOpen] = useState(false);
  const keys = useHotkeys().getHotkeyDisplay('chat.cyclePermissionMode');

  // Carries the full name of the mode, which the compact chip shortens on screen; it serves as
  // both tooltip and accessible name.
  const label = `${t('mode.permissionMode')}: ${t(`mode.${permissionMode}`)}`;
  const trigger = (
    <Chip
      data-tutorial="permission-mode-dropdown"
      data-mode={toCanonicalPermissionMode(permissionMode)}
      aria-label={label}
      title={label}
    >
      {MODE_ICONS[permissionMode]}
      <span className="mode-name">{t(isCompact ? `mode.shortName.${permissionMode}` : `mode.${permissionMode}`)}</span>
      {!isCompact && <ChevronDown className="caret" />}
    </Chip>
  );
  // The modes on offer depend on the current one, so the same call with the same arguments is made
  // here and on selection.
  const list = (
    <PickerList
      groups={[
        {
          items: availablePermissionModes(false, permissionMode).map((mode) => ({
            id: mode,
            label: t(`mode.${mode}`),
            description: t(`mode.description.${mode}`),
            icon: MODE_ICONS[mode],
            tutorialId: `permission-mode-${mode}`,
          })),
        },
      ]}
      selectedIds={[permissionMode]}
      isSearchHidden={isCompact}
      searchPlaceholder={t('commands.searchCommands')}
      emptyText={t('commands.noneFound')}
      onSelect={(id) => {
        setOpen(false);
        // The list hands back an id. Finding it among the modes on offer yields a properly typed
        // mode without a cast, and an id that isn't there changes nothing.
        const mode = availablePermissionModes(false, permissionMode).find((each) => each === id);
        if (mode) onPermissionModeChange(mode);
      }}
      footer={
        keys &&
        !isCompact && (
          <>
            <span className="fill">{t('shortcuts.action.cyclePermissionMode')}</span>
            <Keys keys={keys} />
          </>
        )
      }
    />
  );

  // Both frames share the open state and the handler that runs as focus leaves on closing, so
  // neither can drift from the other.
  const frame = { trigger, open: isOpen, onOpenChange: setOpen, onCloseAutoFocus: returnToComposer(sessionId) };
  if (isCompact) {
    return (
      <Sheet {...frame} title={t('mode.permissionMode')}>
        {list}
      </Sheet>
    );
  }
  return (
    <Popover {...frame} side="top" align="end" className="menu w-96" aria-label={t('mode.permissionMode')}>
      {list}
    </Popover>
  );
}
