/*
 * Greets the user at the start of a set-up, with other words for someone who updates an existing
 * one, and offers a single button to go on.
 */
import { useT } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { StepCard } from './StepCard.tsx';

export interface WelcomeStepProps {
  /** The user updates a set-up. */
  isExistingUser: boolean;
  onContinue: () => void;
  isLoading: boolean;
}

export function WelcomeStep({ isExistingUser, onContinue, isLoading }: WelcomeStepProps) {
  const t = useT();
  // All three texts switch together: an existing user gets 'updateTitle', 'updateDescription' and
  // 'continue'. The const assertions keep these as literal names instead of plain strings.
  const texts = isExistingUser
    ? (['updateTitle', 'updateDescription', 'continue'] as const)
    : (['title', 'description', 'getStarted'] as const);
  const [title, description, action] = texts;
  return (
    <StepCard title={t(`onboarding.welcome.${title}`)} description={t(`onboarding.welcome.${description}`)}>
      <div className="step-body">
        <Button variant="primary" isLarge isLoading={isLoading} onClick={onContinue}>
          {isLoading ? t('common.checking') : t(`onboarding.welcome.${action}`)}
        </Button>
      </div>
    </StepCard>
  );
}
