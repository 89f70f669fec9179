/*
 * Draws the wizard step in which the user picks how a model is reached. The ways sit in one fixed
 * table; the segment held in local state filters it down to one backend, and the cards are drawn
 * from what remains. The choice itself belongs to the parent: a click on a card reports its id
 * through onSelect, and the parent's answer comes back as selectedMethod, which marks the card and
 * unlocks the continue button.
 */
import { Check, CircleUser, Code, KeyRound, type LucideIcon, MessageCircle } from 'lucide-react';
import { useState } from 'react';
import { type PlainTextKey, useT } from '../../ui/i18n.ts';
import { Badge } from '../../ui/kit/Badge.tsx';
import { Button } from '../../ui/kit/Button.tsx';
import { Segmented } from '../../ui/kit/Choice.tsx';
import type { LlmSetupMethod } from '../connections/setup-payload.ts';
import { StepCard } from './StepCard.tsx';

/**
 * The values double as the segments of the control and as providerType in METHODS, and the filter
 * compares the two directly. The text under the control treats whatever isn't 'anthropic' as
 * 'omni', so a third backend needs a change there too.
 */
type Backend = 'anthropic' | 'omni';

interface MethodOption {
  id: LlmSetupMethod;
  providerType: Backend;
  Icon: LucideIcon;
  /** A product's name stays as it is in every language. */
  name: PlainTextKey | { text: string };
  description: PlainTextKey;
}

/**
 * The order here is the order of the cards within a segment: two under 'anthropic', three under
 * 'omni'. Because this is a list and not a record, the compiler doesn't notice when a new
 * LlmSetupMethod has no entry; such a method just has no card.
 */
const METHODS: readonly MethodOption[] = [
  {
    id: 'claude_oauth',
    providerType: 'anthropic',
    Icon: CircleUser,
    name: 'onboarding.apiSetup.claudeProMax',
    description: 'onboarding.apiSetup.claudeProMaxDesc',
  },
  {
    id: 'anthropic_api_key',
    providerType: 'anthropic',
    Icon: KeyRound,
    name: 'onboarding.apiSetup.anthropicApiKey',
    description: 'onboarding.apiSetup.anthropicApiKeyDesc',
  },
  {
    id: 'omni_chatgpt_oauth',
    providerType: 'omni',
    Icon: MessageCircle,
    name: { text: 'ChatGPT Plus' },
    description: 'onboarding.apiSetup.chatGPTPlusDesc',
  },
  {
    id: 'omni_copilot_oauth',
    providerType: 'omni',
    Icon: Code,
    name: { text: 'GitHub Copilot' },
    description: 'onboarding.apiSetup.githubCopilotDesc',
  },
  {
    id: 'omni_api_key',
    providerType: 'omni',
    Icon: KeyRound,
    name: 'onboarding.apiSetup.apiKey',
    description: 'onboarding.apiSetup.apiKeyDesc',
  },
];

export interface ApiSetupStepProps {
  /**
   * While undefined, no card is marked and the continue button is disabled.
   */
  selectedMethod: LlmSetupMethod | undefined;
  onSelect: (method: LlmSetupMethod) => void;
  onContinue: () => void;
  onBack: () => void;
  initialSegment?: Backend | undefined;
}

/** Chooses one of all ways to reach a model. */
export function ApiSetupStep(props: ApiSetupStepProps) {
  const { selectedMethod, onSelect, onContinue, onBack, initialSegment = 'anthropic' } = props;
  const t = useT();
  // Takes initialSegment at the first render and ignores later changes of it. Switching leaves
  // selectedMethod alone: with 'claude_oauth' chosen and 'omni' open, no visible card is marked,
  // yet continue stays enabled for 'claude_oauth'.
  const [segment, setSegment] = useState(initialSegment);
  return (
    <StepCard
      title={t('onboarding.apiSetup.title')}
      description={t('onboarding.apiSetup.description')}
      actions={
        <>
          <Button variant="ghost" onClick={onBack}>
            {t('common.back')}
          </Button>
          <span className="fill" />
          <Button variant="primary" disabled={!selectedMethod} onClick={onContinue}>
            {t('common.continue')}
          </Button>
        </>
      }
    >
      <div className="step-body">
        <div>
          <Segmented
            className="segmented-wide"
            aria-label={t('onboarding.apiSetup.description')}
            value={segment}
            onValueChange={setSegment}
            options={[
              { value: 'anthropic', label: t('onboarding.apiSetup.claude') },
              { value: 'omni', label: t('onboarding.apiSetup.orvikAgentsBackend') },
            ]}
          />
          <p className="mt-2">
            {t(segment === 'anthropic' ? 'onboarding.apiSetup.claudeDesc' : 'onboarding.apiSetup.omniDesc')}{' '}
            {segment === 'omni' && <Badge>{t('onboarding.apiSetup.beta')}</Badge>}
          </p>
        </div>
        <div className="method-list">
          {METHODS.filter(({ providerType }) => providerType === segment).map(({ id, Icon, name, description }) => (
            <button
              key={id}
              type="button"
              className="method-card"
              aria-pressed={id === selectedMethod}
              onClick={() => onSelect(id)}
            >
              <span className="provider">
                <Icon />
              </span>
              <span className="fill">
                <b>{typeof name === 'string' ? t(name) : name.text}</b>
                <span>{t(description)}</span>
              </span>
              <span className="method-check">{id === selectedMethod && <Check />}</span>
            </button>
          ))}
        </div>
      </div>
    </StepCard>
  );
}
