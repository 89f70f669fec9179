/*
 * Shows the reset dialog and the send button with its progress on one page. Either answer closes
 * the dialog and appears as text in the output. A click on the send button switches it to
 * transferring for good, at a fixed progress of 0.4.
 */
import { useState } from 'react';
import { Button } from '../../ui/kit/Button.tsx';
import { ProgressSendButton } from './ProgressSendButton.tsx';
import { ResetAppDialog } from './ResetAppDialog.tsx';

/** Parts of the shell that a plain window doesn't show. @contract */
export default function ShellParts() {
  const [isOpen, setOpen] = useState(false);
  const [outcome, setOutcome] = useState('');
  const [isTransferring, setTransferring] = useState(false);
  const answer = (text: string) => () => {
    setOpen(false);
    setOutcome(text);
  };
  return (
    <main className="flex items-center gap-4 p-8">
      <Button onClick={() => setOpen(true)}>Reset</Button>
      <ProgressSendButton isTransferring={isTransferring} progress={0.4} onClick={() => setTransferring(true)} />
      <output>{outcome}</output>
      <ResetAppDialog open={isOpen} onConfirm={answer('Confirmed')} onCancel={answer('Cancelled')} />
    </main>
  );
}
