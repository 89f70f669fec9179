import { useT } from '../../ui/i18n.ts';

/** The command that a result came from, above the result. */
export function CommandBox({ command }: { command: string }) {
  const t = useT();
  return (
    <section className="command-box">
      <h2>{t('activity.command')}</h2>
      <pre className="command-line">{command}</pre>
    </section>
  );
}
