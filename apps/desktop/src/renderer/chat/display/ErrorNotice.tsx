/*
 * Turns a failed message into an error box with the buttons that apply to it. Each button needs
 * two things: the message must offer the way out, and the surroundings must be able to take it,
 * through a callback or the navigation context. Technical details stay folded until asked for.
 */
import { useContext, useState } from 'react';
import { NavigationContext } from '../../app/navigation/context.ts';
import { buildRoute } from '../../app/navigation/routes.ts';
import type { WindowMessage } from '../../app/session/types.ts';
import { useT } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { NoticeBox } from './NoticeBox.tsx';

const SETTINGS_ROUTE = buildRoute({ navigator: 'settings', details: { type: 'ai', id: 'ai' } });

export interface ErrorNoticeProps {
  message: WindowMessage;
  /** Sends the last message again; absent for what lies behind. */
  onRetry?: (() => void) | undefined;
  /** Makes the conversation shorter; absent likewise. */
  onCompact?: (() => void) | undefined;
  onUrlClick: (url: string) => void;
}

/** Why a turn has failed, and the ways out. */
export function ErrorNotice({ message, onRetry, onCompact, onUrlClick }: ErrorNoticeProps) {
  const t = useT();
  const navigation = useContext(NavigationContext);
  const [hasDetails, setHasDetails] = useState(false);
  // A title repeated at the start of the content is cut off together with its colon: the title
  // `Timeout` and the content `Timeout: no reply` leave `no reply` as text.
  const { content, errorTitle: title, errorDetails = [], errorOriginal, errorCanRetry, errorActions = [] } = message;
  // The content begins with the title, if there is one.
  const text = title && content.startsWith(title) ? content.slice(title.length).replace(/^: /, '') : content;
  // Empty when the message carries neither details nor an original error; the button that unfolds
  // them is then not drawn.
  const details = [...errorDetails, ...(errorOriginal ? [errorOriginal] : [])].join('\n');
  // Changing settings and signing in again lead to the same page, so the first of either gives the
  // one button its label.
  const settings = errorActions.find(({ action }) => action === 'settings' || action === 'reauth');
  const compact = onCompact && errorActions.find(({ command }) => command === '/compact');
  return (
    <NoticeBox type="error" title={title || t('common.error')} text={text} onUrlClick={onUrlClick}>
      {(details || settings || compact || (errorCanRetry && onRetry)) && (
        <div className="actions">
          {errorCanRetry && onRetry && <Button onClick={onRetry}>{t('common.retry')}</Button>}
          {compact && <Button onClick={onCompact}>{compact.label}</Button>}
          {settings && navigation && (
            <Button onClick={() => navigation.navigate(SETTINGS_ROUTE)}>{settings.label}</Button>
          )}
          {details && (
            <Button variant="ghost" aria-expanded={hasDetails} onClick={() => setHasDetails(!hasDetails)}>
              {t(hasDetails ? 'chat.hideTechnicalDetails' : 'chat.showTechnicalDetails')}
            </Button>
          )}
        </div>
      )}
      {hasDetails && <pre className="notice-details">{details}</pre>}
    </NoticeBox>
  );
}
