/*
 * Lists the ways to connect to a provider as buttons and reports the id of the one clicked. One
 * constant table yields the buttons, their texts and the type of the ids, so a choice is added in
 * one place.
 */
import { ChevronRight, KeyRound, MessageCircle, Sparkles } from 'lucide-react';
import { useT } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { StepCard } from './StepCard.tsx';

/**
 * The order is the one on screen. Each name forms two translation keys: 'claudeProMax' gives the
 * title under that key and the description under 'claudeProMaxDesc'.
 */
const CHOICES = [
  { id: 'claude', Icon: Sparkles, name: 'claudeProMax' },
  { id: 'chatgpt', Icon: MessageCircle, name: 'codexChatGPT' },
  { id: 'api_key', Icon: KeyRound, name: 'otherProvider' },
] as const;

/**
 * Follows the table, so a new row there also demands an entry in METHODS before the types check.
 */
export type ProviderChoice = (typeof CHOICES)[number]['id'];

export interface ProviderSelectStepProps {
  onSelectProvider: (choice: ProviderChoice) => void;
  /** Absent where the set-up can't be put off. */
  onSkipSetup?: (() => void) | undefined;
}

/**
 * Without onSkipSetup the actions are undefined, and the card then leaves out its footer.
 */
export function ProviderSelectStep({ onSelectProvider, onSkipSetup }: ProviderSelectStepProps) {
  const t = useT();
  return (
    <StepCard
      title={t('onboarding.providerSelect.title')}
      description={t('onboarding.providerSelect.description')}
      actions={
        onSkipSetup && (
          <Button variant="ghost" onClick={onSkipSetup}>
            {t('onboarding.providerSelect.setupLater')}
          </Button>
        )
      }
    >
      {CHOICES.map(({ id, Icon, name }) => (
        <button key={id} type="button" className="choice" onClick={() => onSelectProvider(id)}>
          <span className="provider">
            <Icon />
          </span>
          <span className="fill">
            <b>{t(`onboarding.providerSelect.${name}`)}</b>
            <span>{t(`onboarding.providerSelect.${name}Desc`)}</span>
          </span>
          <ChevronRight className="tone-quiet" />
        </button>
      ))}
    </StepCard>
  );
}
