/*
 * Shows a command that needs administrator rights and reports approval or cancellation to its
 * parent. The card runs nothing itself; the one state it holds is the switch for remembering,
 * which is read at the moment Approve is clicked.
 */
import type { PermissionRequest } from '@orvik/shared/protocol/messages';
import { ShieldCheck } from 'lucide-react';
import { useId, useState } from 'react';
import { useT } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { Switch } from '../../ui/kit/Choice.tsx';
import { Card, CommandBlock } from './card-parts.tsx';

const DEFAULT_REMEMBER_MINUTES = 10;

export interface AdminApprovalCardProps {
  request: PermissionRequest;
  /**
   * rememberForMinutes is undefined while the switch is off, which tells a single approval from a
   * remembered one.
   */
  onApprove: (options: { rememberForMinutes?: number | undefined }) => void;
  onCancel: () => void;
}

/** A command that the system runs with an administrator's rights. */
export function AdminApprovalCard({ request, onApprove, onCancel }: AdminApprovalCardProps) {
  const t = useT();
  const switchId = useId();
  // Starts off, so a plain click on Approve remembers nothing.
  const [isRemembered, setRemembered] = useState(false);
  const { appName, reason, impact, requiresSystemPrompt, command } = request;
  // The request's own span wins, and a 0 is kept as it is. With no span given, the label reads 10
  // min, and Approve passes 10 if the switch is on.
  const minutes = request.rememberForMinutes ?? DEFAULT_REMEMBER_MINUTES;
  return (
    <Card tone="info" icon={<ShieldCheck />} title={t('chat.adminApprovalRequired')}>
      <div>
        Installing <b>{appName}</b> needs your Mac admin approval.
        {requiresSystemPrompt && ' You’ll see your regular macOS password/Touch ID prompt.'}
        <br />
        <b>Why:</b> {reason}
        {impact && (
          <>
            <br />
            <b>Impact:</b> {impact}
          </>
        )}
      </div>
      <CommandBlock>{command}</CommandBlock>
      <div className="actions">
        <Button variant="primary" onClick={() => onApprove({ rememberForMinutes: isRemembered ? minutes : undefined })}>
          Approve
        </Button>
        <Button variant="ghost" onClick={onCancel}>
          Cancel
        </Button>
        <span className="fill" />
        <label htmlFor={switchId} className="type-small text-secondary">
          Remember for {minutes} min
        </label>
        <Switch
          id={switchId}
          checked={isRemembered}
          onCheckedChange={setRemembered}
          aria-label={`Remember this exact command for ${minutes} minutes`}
        />
      </div>
    </Card>
  );
}
