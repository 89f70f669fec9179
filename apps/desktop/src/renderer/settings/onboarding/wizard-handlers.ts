/*
 * Maps the actions of the wizard's steps to calls on a set-up and holds no state of its own.
 * Results don't return through most of these handlers, since their promises are dropped.
 */
import type { ConnectionSetup } from '../connections/connection-setup.ts';
import type { OnboardingWizardProps } from './OnboardingWizard.tsx';
import type { ProviderChoice } from './ProviderSelectStep.tsx';

/**
 * Sign-in method for each choice on the provider step. The satisfies clause makes a missing choice
 * a type error and still keeps the literal values for goTo.
 */
export const METHODS = {
  claude: 'claude_oauth',
  chatgpt: 'omni_chatgpt_oauth',
  api_key: 'anthropic_api_key',
} as const satisfies Record<ProviderChoice, string>;

/** Lets the steps of the wizard act on a set-up. Where it begins and ends is up to the screen around it. */
export function getWizardHandlers(
  setup: ConnectionSetup,
): Omit<OnboardingWizardProps, 'state' | 'onBack' | 'onFinish' | 'onSkipSetup'> {
  return {
    onContinue: () => void setup.continueFromWelcome(),
    onSelectProvider: (choice) => setup.goTo('credentials', METHODS[choice]),
    onSubmitCredential: (values) => void setup.handleSubmitCredential(values),
    onStartOAuth: () => void setup.handleStartOAuth(),
    onCancelOAuth: () => setup.cancelSignIn(),
    onSubmitAuthCode: (code) => void setup.submitAuthCode(code),
    onSubmitLocalModel: (server) => void setup.submitLocalModel(server),
    // Returned rather than dropped, because the step waits for the chosen path to fill its field.
    onBrowseGitBash: () => setup.browseForGitBash(),
    onUseGitBashPath: (path) => void setup.saveGitBashPath(path),
    onRecheckGitBash: () => void setup.recheckGitBash(),
    onClearError: () => setup.clearError(),
  };
}
