/*
 * Ends the wizard with one of two cards: a spinner without buttons while the connection is being
 * saved, then a button that calls onFinish.
 */
import { LoaderCircle } from 'lucide-react';
import { useT } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { StepCard } from './StepCard.tsx';

export interface CompletionStepProps {
  status: 'saving' | 'complete';
  onFinish: () => void;
}

export function CompletionStep({ status, onFinish }: CompletionStepProps) {
  const t = useT();
  // This card offers no action, so the user can't finish from here before the status turns to
  // 'complete'.
  if (status === 'saving') {
    return (
      <StepCard
        icon={<LoaderCircle className="spin" />}
        title={t('onboarding.completion.settingUp')}
        description={t('onboarding.completion.savingConfig')}
      />
    );
  }
  return (
    <StepCard title={t('onboarding.completion.allSet')} description={t('onboarding.completion.startChat')}>
      <div className="step-body">
        <Button variant="primary" isLarge autoFocus onClick={onFinish}>
          {t('onboarding.welcome.getStarted')}
        </Button>
      </div>
    </StepCard>
  );
}
