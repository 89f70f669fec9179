/*
 * Shows its children until one of them throws while rendering, then an alert with buttons to
 * retry, clear the draft or reload. The error goes to the console and to the error report along
 * with the session's id. Clearing `hasError`, by a button or a changed `resetKey`, mounts the
 * children again; if the cause is still there, they throw once more and the alert returns.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { t } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { reportError } from '../../ui/report-error.ts';

export interface InputErrorBoundaryProps {
  sessionId: string;
  /** Another one tries again. */
  resetKey: string;
  onClearDraft: () => void;
  children: ReactNode;
}

/** Keeps a broken draft from taking the chat down with it. */
export class InputErrorBoundary extends Component<InputErrorBoundaryProps, { hasError: boolean }> {
  override state = { hasError: false };

  static getDerivedStateFromError(): { hasError: boolean } {
    return { hasError: true };
  }

  override componentDidCatch(error: Error, { componentStack }: ErrorInfo): void {
    console.error('[InputErrorBoundary] Composer crashed:', error, componentStack);
    const { sessionId } = this.props;
    reportError(error, { errorSource: 'chat-input', extra: { sessionId, componentStack } });
  }

  override componentDidUpdate({ resetKey }: InputErrorBoundaryProps): void {
    // Without the comparison, the update that shows the alert would itself retry, and a child that
    // keeps throwing would loop.
    if (resetKey !== this.props.resetKey && this.state.hasError) this.#retry();
  }

  readonly #retry = () => this.setState({ hasError: false });

  override render(): ReactNode {
    if (!this.state.hasError) return this.props.children;
    const clearDraft = () => {
      // Before the retry, or the children would mount on the text that broke them.
      this.props.onClearDraft();
      this.#retry();
    };
    return (
      <div className="composer-card request" role="alert">
        <header>{t('chat.inputFailedTitle')}</header>
        <p>{t('chat.inputFailedDescription')}</p>
        <div className="actions">
          <Button onClick={this.#retry}>{t('common.retry')}</Button>
          <Button onClick={clearDraft}>{t('chat.clearDraft')}</Button>
          <Button variant="ghost" onClick={() => location.reload()}>
            {t('common.reload')}
          </Button>
        </div>
      </div>
    );
  }
}
