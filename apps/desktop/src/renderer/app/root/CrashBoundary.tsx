/*
 * Catches errors that React meets while it draws the children, reports them, and shows a message
 * with a button to reload instead.
 */
import { Component, type ReactNode } from 'react';
import { useT } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { reportError } from '../../ui/report-error.ts';

/** Shows a way out where the window could not be drawn. */
export class CrashBoundary extends Component<{ children: ReactNode }, { hasCrashed: boolean }> {
  override state = { hasCrashed: false };

  /**
   * React calls it before it draws again, so that the next render already takes the fallback.
   */
  static getDerivedStateFromError() {
    return { hasCrashed: true };
  }

  override componentDidCatch(error: unknown, { componentStack }: { componentStack?: string | null }) {
    reportError(error, { errorSource: 'window', extra: { componentStack } });
  }

  override render() {
    return this.state.hasCrashed ? <CrashFallback /> : this.props.children;
  }
}

/**
 * Nothing sets hasCrashed back, so reloading the page is the way on.
 */
function CrashFallback() {
  const t = useT();
  return (
    <main role="alert" className="flex h-full flex-col items-center justify-center gap-3 p-6 text-center">
      <h1 className="type-title">{t('crash.somethingWentWrong')}</h1>
      <p className="text-secondary">{t('crash.restartPrompt')}</p>
      <Button variant="primary" onClick={() => location.reload()}>
        {t('crash.reload')}
      </Button>
    </main>
  );
}
