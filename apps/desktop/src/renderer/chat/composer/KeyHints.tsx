/*
 * Tells which keys send, start a new line and change the permission mode. An empty draft leaves
 * the outer element without content, and the mode's hint also needs a hotkey to display.
 */
import type { SendMessageKey } from '@orvik/shared/config/stored-config';
import { useHotkeys } from '../../ui/hotkeys/HotkeyProvider.tsx';
import { useT } from '../../ui/i18n.ts';
import { Keys } from '../../ui/kit/Badge.tsx';
import { isMac } from '../../ui/platform.ts';

/** Seen while the composer has the focus. The place stays, so that nothing moves. */
export function KeyHints({ sendKey, isEmpty }: { sendKey: SendMessageKey; isEmpty: boolean }) {
  const t = useT();
  const modeKeys = useHotkeys().getHotkeyDisplay('chat.cyclePermissionMode');
  // With 'enter', Enter sends and Shift+Enter starts a line; with another setting, ⌘ or Ctrl with
  // Enter sends and Enter alone starts one.
  const isBare = sendKey === 'enter';
  return (
    <div className="composer-hints" aria-hidden="true">
      {!isEmpty && (
        <>
          <span>
            <Keys keys={isBare ? ['Enter'] : [isMac ? '⌘' : 'Ctrl', 'Enter']} /> {t('shortcuts.sendMessage')}
          </span>
          <span className="hint-new-line">
            <Keys keys={isBare ? ['Shift', 'Enter'] : ['Enter']} /> {t('shortcuts.newLine')}
          </span>
          {modeKeys && (
            <span className="hint-mode">
              <Keys keys={modeKeys} /> {t('mode.permissionMode')}
            </span>
          )}
        </>
      )}
    </div>
  );
}
