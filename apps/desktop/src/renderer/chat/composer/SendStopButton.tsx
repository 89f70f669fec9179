/*
 * Shows one of two buttons in the same place: a stop button while an answer is running, else a
 * submit button. Submitting has no callback here; the surrounding form has to handle it.
 */
import { ArrowUp, Square } from 'lucide-react';
import { useT } from '../../ui/i18n.ts';
import { Tooltip } from '../../ui/kit/Tooltip.tsx';

export interface SendStopButtonProps {
  isProcessing: boolean;
  /** There is nothing to send. */
  disabled: boolean;
  onStop: () => void;
}

/** Submits the form around it, or stops the running answer. */
export function SendStopButton({ isProcessing, disabled, onStop }: SendStopButtonProps) {
  const t = useT();
  if (isProcessing) {
    const label = t('chat.stopResponse');
    return (
      <Tooltip content={label} side="top">
        <button type="button" className="send" data-state="stop" aria-label={label} onClick={onStop}>
          <Square className="icon-tiny" fill="currentColor" />
        </button>
      </Tooltip>
    );
  }
  // The disabled flag counts only from here on, so an empty field does not keep a running answer
  // from being stopped.
  return (
    <button
      type="submit"
      className="send"
      data-state={disabled ? 'idle' : 'ready'}
      data-tutorial="send-button"
      disabled={disabled}
      aria-label={t('shortcuts.sendMessage')}
      title={t('shortcuts.sendMessage')}
    >
      <ArrowUp />
    </button>
  );
}
