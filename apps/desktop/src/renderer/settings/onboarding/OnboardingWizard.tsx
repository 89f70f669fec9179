/*
 * Chooses the card for the current step of a set-up and puts it in a frame that fills the window.
 * The state decides which step is shown and supplies its data, while the handlers in the props
 * lead the user's actions back to the owner. Nothing is stored here, so moving on means that the
 * owner passes a new state.
 */
import { cx } from 'class-variance-authority';
import type { ReactNode } from 'react';
import type { OnboardingState } from '../connections/connection-setup.ts';
import { CompletionStep } from './CompletionStep.tsx';
import { CredentialsStep, type CredentialsStepProps } from './CredentialsStep.tsx';
import { GitBashStep, type GitBashStepProps } from './GitBashStep.tsx';
import { LocalModelStep, type LocalModelStepProps } from './LocalModelStep.tsx';
import { ProviderSelectStep, type ProviderSelectStepProps } from './ProviderSelectStep.tsx';
import { WelcomeStep } from './WelcomeStep.tsx';

/**
 * Built from the props of the steps, so a handler whose type changes there changes here too and
 * the two can't drift apart.
 */
export interface OnboardingWizardProps
  extends ProviderSelectStepProps,
    Pick<GitBashStepProps, 'onBrowseGitBash' | 'onUseGitBashPath' | 'onRecheckGitBash' | 'onClearError' | 'onBack'>,
    Pick<LocalModelStepProps, 'onSubmitLocalModel'>,
    Pick<
      CredentialsStepProps,
      | 'onSubmitCredential'
      | 'onStartOAuth'
      | 'onSubmitAuthCode'
      | 'onCancelOAuth'
      | 'editInitialValues'
      | 'onChooseLocalModel'
    > {
  state: OnboardingState;
  onContinue: () => void;
  onFinish: () => void;
  className?: string | undefined;
}

/** Shows one step of a set-up. */
export function OnboardingWizard({ className, ...props }: OnboardingWizardProps) {
  return <SetupFrame className={className}>{renderStep(props)}</SetupFrame>;
}

/** A whole window for one card. */
export function SetupFrame({ className, children }: { className?: string | undefined; children: ReactNode }) {
  // Compares whole class names: "p-2 h-full" counts as sized, "min-h-full" doesn't. Without a
  // className the result is undefined, and the frame takes the height of the screen.
  const isSized = className?.split(' ').includes('h-full');
  return (
    <div className={cx('setup', !isSized && 'h-screen', className)}>
      <div className="drag" />
      {children}
    </div>
  );
}

/**
 * Steps that need much of the state get it spread after the handlers, so on an equal name the
 * state would win.
 */
function renderStep({ state, ...props }: Omit<OnboardingWizardProps, 'className'>): ReactNode {
  const { credentialStatus, errorMessage } = state;
  switch (state.step) {
    case 'welcome':
      return (
        <WelcomeStep
          isExistingUser={state.isExistingUser}
          onContinue={props.onContinue}
          isLoading={state.isCheckingGitBash}
        />
      );
    case 'git-bash':
      return <GitBashStep {...props} {...state} />;
    case 'provider-select':
      return <ProviderSelectStep {...props} />;
    case 'local-model': {
      // The step knows no 'success'. Once the connection has been accepted it is shown as idle,
      // neither locked nor with an error.
      const status = credentialStatus === 'success' ? 'idle' : credentialStatus;
      return <LocalModelStep {...props} status={status} errorMessage={errorMessage} />;
    }
    case 'credentials':
      // The key mounts the step anew when the method changes, so that nothing typed for one method
      // is left in the form of another.
      return <CredentialsStep key={state.apiSetupMethod} {...props} {...state} />;
    case 'complete':
      return <CompletionStep status={state.completionStatus} onFinish={props.onFinish} />;
    default:
      // Any other step leaves the frame empty.
      return null;
  }
}
