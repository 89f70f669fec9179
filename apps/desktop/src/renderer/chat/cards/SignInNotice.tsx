/*
 * Renders one row for a sign-in request, going by the status stored in the message. Each outcome
 * has its own tone, icon and title, and details such as the account or the error add a line where
 * they are present.
 */
import { CircleCheck, CircleSlash, CircleX, KeyRound } from 'lucide-react';
import type { WindowMessage } from '../../app/session/types.ts';
import { useT } from '../../ui/i18n.ts';
import { getAuthCardTitle } from './auth-card.ts';
import { NoticeRow } from './card-parts.tsx';

/** What became of a sign-in that the agent has asked for. */
export function SignInNotice({ message }: { message: WindowMessage }) {
  const t = useT();
  // A message without a source name gets an empty one, so the titles can still be built.
  const { authStatus, authRequestType, authSourceName: name = '', authEmail, authWorkspace, authError } = message;
  switch (authStatus) {
    case 'completed':
      return (
        <NoticeRow
          tone="success"
          icon={CircleCheck}
          title={t('chat.authCard.connected', { name })}
          subtitle={authEmail && t('chat.authCard.signedInAs', { email: authEmail })}
          subtitleSecondary={authWorkspace && t('chat.authCard.workspace', { workspace: authWorkspace })}
        />
      );
    case 'failed':
      return (
        <NoticeRow tone="danger" icon={CircleX} title={t('chat.authCard.failed', { name })} subtitle={authError} />
      );
    case 'cancelled':
      return <NoticeRow tone="quiet" icon={CircleSlash} title={t('chat.authCard.cancelled', { name })} />;
    // A status not handled above, a missing one included, shows as a request that is still open.
    default:
      return (
        <NoticeRow
          tone="info"
          icon={KeyRound}
          title={getAuthCardTitle(authRequestType, name)}
          subtitle={message.authDescription}
        />
      );
  }
}
