/*
 * Draws a chip that runs the pasted command, with a cross beside it that dismisses the offer. Each
 * render compares the field's text with the snippet's first line, and a ref remembers whether that
 * line was seen. Running hands over the command, may clear the field, and then dismisses.
 */
import { SquareTerminal, X } from 'lucide-react';
import { useRef } from 'react';
import { useT } from '../../ui/i18n.ts';
import type { ConsoleSnippet } from './console-command.ts';

export interface RunCommandChipProps {
  snippet: ConsoleSnippet;
  /** What stands in the field. */
  inputValue: string;
  onRun: (command: string) => void;
  onInputChange: (text: string) => void;
  onDismiss: () => void;
}

/** Offers to run a pasted command at once, for as long as it stands in the field. */
export function RunCommandChip({ snippet, inputValue, onRun, onInputChange, onDismiss }: RunCommandChipProps) {
  const t = useT();
  const wasSeen = useRef(false);
  const { command } = snippet;
  const text = snippet.text.trim();
  // Only the first line is looked for, so the offer outlives changes to later lines of the paste.
  const isThere = inputValue.includes(text.split(/\r?\n/)[0] ?? '');
  // Until the line has been seen once, its absence does not hide the chip.
  if (isThere) wasSeen.current = true;
  else if (wasSeen.current) return null;

  const [firstLine, ...moreLines] = command.split('\n');
  const run = () => {
    onRun(command);
    // Text written around the snippet stays in the field.
    if (inputValue.trim() === text) onInputChange('');
    onDismiss();
  };
  return (
    <div className="run-command">
      <button type="button" className="chip" title={command} onClick={run}>
        <SquareTerminal />
        {t('chat.runCommandInBackground')}
        <code className="truncate">{moreLines.length > 0 ? `${firstLine} …` : firstLine}</code>
      </button>
      <button
        type="button"
        className="icon-button icon-button-small"
        aria-label={t('common.dismiss')}
        onClick={onDismiss}
      >
        <X className="icon-small" />
      </button>
    </div>
  );
}
