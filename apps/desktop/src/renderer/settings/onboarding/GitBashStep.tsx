/*
 * Renders the set-up step for Git Bash: the user can open a download page and check again, or name
 * a path, typed or picked by browsing. Only the text of the path field is held here; the status,
 * the error message and the busy flag come in through the props. Typed and browsed paths both pass
 * through one function that also clears the error, and submitting the form hands the trimmed path
 * to the parent.
 */
import { appSettings } from '@orvik/shared/config/app-settings';
import { ExternalLink } from 'lucide-react';
import { useState } from 'react';
import { openUrl } from '../../app/root/open-file.ts';
import { useT } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { TextField } from '../../ui/kit/Field.tsx';
import type { OnboardingState } from '../connections/connection-setup.ts';
import { StepCard } from './StepCard.tsx';

export interface GitBashStepProps {
  gitBashStatus: OnboardingState['gitBashStatus'];
  /** Resolves to the chosen path, or null. */
  onBrowseGitBash: () => Promise<string | null>;
  onUseGitBashPath: (path: string) => void;
  onRecheckGitBash: () => void;
  onBack: () => void;
  isRecheckingGitBash: boolean;
  /**
   * Shown under the path field; undefined while there is nothing to report.
   */
  errorMessage: string | undefined;
  onClearError: () => void;
}

/** Windows has no shell of the kind that agents write commands for. */
export function GitBashStep(props: GitBashStepProps) {
  const { gitBashStatus, onUseGitBashPath, onRecheckGitBash, isRecheckingGitBash, errorMessage, onClearError } = props;
  const t = useT();
  // The known path is only the starting value. When a recheck brings a status with another path,
  // the field keeps its text for as long as the step stays mounted.
  const [path, setPath] = useState(gitBashStatus?.path ?? '');
  const changePath = (next: string) => {
    setPath(next);
    // A complaint about the former path would otherwise stand beside the new one.
    onClearError();
  };
  const browse = async () => {
    const chosen = await props.onBrowseGitBash();
    // Null means nothing was chosen, so the typed text and its error stay as they were.
    if (chosen) changePath(chosen);
  };
  return (
    <StepCard
      title={t('onboarding.gitBash.title')}
      description={t('onboarding.gitBash.description')}
      actions={
        <>
          <Button variant="ghost" onClick={props.onBack}>
            {t('common.back')}
          </Button>
          <span className="fill" />
          <Button variant="primary" isLoading={isRecheckingGitBash} onClick={onRecheckGitBash}>
            {t('onboarding.gitBash.recheck')}
          </Button>
        </>
      }
    >
      <section className="step-body">
        <div>
          <h2>{t('onboarding.gitBash.installTitle')}</h2>
          <p>{t('onboarding.gitBash.installDesc')}</p>
          <Button className="mt-2" onClick={() => void openUrl(appSettings.gitForWindowsPage)}>
            <ExternalLink className="icon-small" />
            {t('onboarding.gitBash.download')}
          </Button>
        </div>
        <form
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and reload the window, losing
            // the state of the set-up.
            event.preventDefault();
            // Trimmed for the test and for the value alike: "  /a/bash " goes out as "/a/bash",
            // and a field with only spaces sends nothing.
            if (path.trim()) onUseGitBashPath(path.trim());
          }}
        >
          <h2>{t('onboarding.gitBash.alreadyInstalled')}</h2>
          <p>{t('onboarding.gitBash.customPath')}</p>
          <TextField
            className="my-2"
            aria-label={t('onboarding.gitBash.customPath')}
            placeholder={t('onboarding.gitBash.pathPlaceholder')}
            spellCheck={false}
            value={path}
            onValueChange={changePath}
            error={errorMessage}
          />
          <div className="flex gap-2">
            <Button onClick={() => void browse()}>{t('onboarding.gitBash.browse')}</Button>
            <Button type="submit" disabled={!path.trim()}>
              {t('onboarding.gitBash.useThisPath')}
            </Button>
          </div>
        </form>
      </section>
    </StepCard>
  );
}
