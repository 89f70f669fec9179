/*
 * Opens a panel with the session's name, which can be edited, and its files. It is a sheet in
 * compact mode and a popover otherwise, with the same trigger and the same return of the focus.
 * Typing changes the field at once, while the rename command waits for a pause or for the panel to
 * close.
 */
import { PanelRight } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { runSessionCommand } from '../../app/session/run-command.ts';
import { useAppShell } from '../../app/session/shell-context.ts';
import type { WindowSession } from '../../app/session/types.ts';
import { useT } from '../../ui/i18n.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { TextField } from '../../ui/kit/Field.tsx';
import { Popover } from '../../ui/kit/Popover.tsx';
import { Sheet } from '../../ui/kit/Sheet.tsx';
import { returnToComposer } from '../composer/focus-input.ts';
import { SessionFiles } from './SessionFiles.tsx';

const RENAME_DELAY_MS = 500;

type SessionInfoProps = Pick<WindowSession, 'id' | 'name'>;

/** The session's name and files, behind a button of its header. */
export function SessionInfoPopover({ id, name }: SessionInfoProps) {
  const t = useT();
  const isCompact = useAppShell()?.isCompactMode ?? false;
  const trigger = (
    <IconButton label={t('chat.sessionInfo')}>
      <PanelRight />
    </IconButton>
  );
  const frame = { trigger, onCloseAutoFocus: returnToComposer(id) };
  if (isCompact) {
    return (
      <Sheet {...frame} title={t('chat.sessionInfo')}>
        <SessionInfo id={id} name={name} />
      </Sheet>
    );
  }
  return (
    <Popover {...frame} align="end" aria-label={t('chat.sessionInfo')}>
      <SessionInfo id={id} name={name} />
    </Popover>
  );
}

function SessionInfo({ id, name = '' }: SessionInfoProps) {
  const t = useT();
  const [title, setTitle] = useState(name);
  // What was typed and not yet sent; undefined when there is nothing to send. As a ref it can be
  // read by the unmount cleanup, which would see only the first value of a state.
  const pending = useRef<string>(undefined);
  const rename = useRef(async () => {
    const newName = pending.current?.trim();
    // Cleared before the command is sent, so that the timer and the closing do not both send the
    // same name. A blank name is dropped.
    pending.current = undefined;
    if (newName) await runSessionCommand(id, { type: 'rename', name: newName });
  });
  // Has no dependency list on purpose: each keystroke renders, which clears the old timer and
  // starts a new one.
  useEffect(() => {
    if (pending.current === undefined) return;
    const timer = setTimeout(rename.current, RENAME_DELAY_MS);
    return () => clearTimeout(timer);
  });
  // Whoever closes it at once has still renamed the session.
  useEffect(() => () => void rename.current(), []);
  return (
    <div className="session-info">
      <TextField
        label={t('chat.title')}
        placeholder={t('chat.titlePlaceholder')}
        value={title}
        onValueChange={(value) => {
          pending.current = value;
          setTitle(value);
        }}
      />
      <SessionFiles sessionId={id} />
    </div>
  );
}
