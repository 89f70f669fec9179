/*
 * Shows the credentials step in one of two shapes, depending on the chosen method: a form for a
 * key and endpoint, or a sign-in that may go through a pasted code or a device code. Neither shape
 * keeps the progress of the attempt itself. Status, error, waiting flag and device code come in as
 * props, and the buttons and forms only report back through the callbacks. In both shapes the
 * submit button sits in the card's action row, outside the form, and reaches it by the form's id.
 */
import { Copy, ExternalLink } from 'lucide-react';
import { openUrl } from '../../app/root/open-file.ts';
import { type PlainTextKey, useT } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { toast } from '../../ui/toast/toast.ts';
import type { CopilotDeviceCode, CredentialStatus } from '../connections/connection-setup.ts';
import type { EndpointSetupValues, LlmSetupMethod } from '../connections/setup-payload.ts';
import { AuthCodeForm } from './AuthCodeForm.tsx';
import { CustomEndpointForm, type EditedEndpoint } from './CustomEndpointForm.tsx';
import { StepCard } from './StepCard.tsx';

/**
 * One set of props serves both shapes. The key form reads onSubmitCredential, editInitialValues
 * and onChooseLocalModel; the sign-in reads the OAuth callbacks, isWaitingForCode and
 * copilotDeviceCode.
 */
export interface CredentialsStepProps {
  apiSetupMethod: LlmSetupMethod | undefined;
  credentialStatus: CredentialStatus;
  errorMessage: string | undefined;
  onSubmitCredential: (values: EndpointSetupValues) => void;
  onStartOAuth: () => void;
  onBack: () => void;
  isWaitingForCode: boolean;
  onSubmitAuthCode: (code: string) => void;
  editInitialValues?: EditedEndpoint | undefined;
  onCancelOAuth: () => void;
  copilotDeviceCode: CopilotDeviceCode | undefined;
  /** Leads to servers on this computer. */
  onChooseLocalModel?: (() => void) | undefined;
}

/** Signs in, or takes a key. */
export function CredentialsStep(props: CredentialsStepProps) {
  // A method without a case of its own counts as a sign-in. The narrowed value is passed on as
  // method because the spread props still carry the wide type that includes undefined and the key
  // methods.
  switch (props.apiSetupMethod) {
    case undefined:
      return null;
    case 'anthropic_api_key':
    case 'omni_api_key':
      return <KeyStep {...props} />;
    default:
      return <SignInStep {...props} method={props.apiSetupMethod} />;
  }
}

/**
 * Ties the submit button to the form by id, since the button isn't inside it. Without the match a
 * click would submit nothing.
 */
const KEY_FORM = 'endpoint-form';

function KeyStep(props: CredentialsStepProps) {
  const { apiSetupMethod, credentialStatus, errorMessage, onSubmitCredential, onBack, editInitialValues } = props;
  const t = useT();
  // Covers the test of the entered values: the form is disabled meanwhile, so a second submit is
  // dropped there.
  const isBusy = credentialStatus === 'validating';
  const isOmni = apiSetupMethod === 'omni_api_key';
  return (
    <StepCard
      title={t('onboarding.apiSetup.title')}
      description={t(isOmni ? 'onboarding.apiSetup.apiKeyDesc' : 'onboarding.apiSetup.anthropicApiKeyDesc')}
      actions={
        <>
          <Button variant="ghost" onClick={onBack}>
            {t('common.back')}
          </Button>
          {props.onChooseLocalModel && (
            <Button variant="ghost" onClick={props.onChooseLocalModel}>
              {t('onboarding.providerSelect.localModel')}
            </Button>
          )}
          <span className="fill" />
          <Button variant="primary" type="submit" form={KEY_FORM} isLoading={isBusy}>
            {isBusy ? t('apiSetup.testing') : t('common.connect')}
          </Button>
        </>
      }
    >
      <CustomEndpointForm
        formId={KEY_FORM}
        isOmni={isOmni}
        editInitialValues={editInitialValues}
        disabled={isBusy}
        errorMessage={credentialStatus === 'error' ? errorMessage : undefined}
        onSubmit={onSubmitCredential}
      />
    </StepCard>
  );
}

/**
 * What is left once the key methods are taken out. A new LlmSetupMethod lands here by itself, and
 * SIGN_IN_TEXTS then fails to compile until it has texts.
 */
type SignInMethod = Exclude<LlmSetupMethod, 'anthropic_api_key' | 'omni_api_key'>;

interface SignInTexts {
  title: PlainTextKey;
  description: PlainTextKey;
  action: PlainTextKey;
  /**
   * Shown below the sign-in button until a device code appears. Claude has none.
   */
  hint?: PlainTextKey;
}

const SIGN_IN_TEXTS: Readonly<Record<SignInMethod, SignInTexts>> = {
  claude_oauth: {
    title: 'onboarding.credentials.connectClaude',
    description: 'onboarding.credentials.claudeSubscriptionDesc',
    action: 'onboarding.credentials.signInClaude',
  },
  omni_chatgpt_oauth: {
    title: 'onboarding.credentials.connectChatGPT',
    description: 'onboarding.credentials.connectChatGPTDesc',
    action: 'onboarding.credentials.signInChatGPT',
    hint: 'onboarding.credentials.chatGPTInstructions',
  },
  omni_copilot_oauth: {
    title: 'onboarding.credentials.connectGitHub',
    description: 'onboarding.credentials.connectGitHubDesc',
    action: 'onboarding.credentials.signInGitHub',
    hint: 'onboarding.credentials.clickToSignInGitHub',
  },
};

/**
 * Passed to AuthCodeForm as its id, so that the continue button in the action row can submit it.
 */
const CODE_FORM = 'auth-code-form';

/**
 * Moves through up to three looks. At first it shows the sign-in button; while isWaitingForCode is
 * set, the code field and a continue button take its place; a device code, once there, appears in
 * addition. AuthCodeForm is rendered in each case, because without a code to wait for it still
 * shows the error.
 */
function SignInStep(props: CredentialsStepProps & { method: SignInMethod }) {
  const { method, credentialStatus, errorMessage, isWaitingForCode, onCancelOAuth, copilotDeviceCode } = props;
  const t = useT();
  const texts = SIGN_IN_TEXTS[method];
  // Together with isWaitingForCode this decides what the left button does: during an attempt it
  // cancels the sign-in, otherwise it leaves the step.
  const isBusy = credentialStatus === 'validating';
  // Only Copilot gets a success line here; the other methods show nothing of their own for
  // 'success'.
  const isSignedIn = credentialStatus === 'success' && method === 'omni_copilot_oauth';
  return (
    <StepCard
      title={t(isWaitingForCode ? 'onboarding.credentials.enterAuthCode' : texts.title)}
      description={t(isWaitingForCode ? 'onboarding.credentials.copyCodeInstruction' : texts.description)}
      actions={
        <>
          <Button variant="ghost" onClick={isBusy || isWaitingForCode ? onCancelOAuth : props.onBack}>
            {t(isBusy || isWaitingForCode ? 'common.cancel' : 'common.back')}
          </Button>
          <span className="fill" />
          {isWaitingForCode && (
            <Button variant="primary" type="submit" form={CODE_FORM} isLoading={isBusy}>
              {t(isBusy ? 'common.connecting' : 'common.continue')}
            </Button>
          )}
        </>
      }
    >
      <div className="step-body">
        {!isWaitingForCode && (
          <div>
            <Button variant="primary" isLarge isLoading={isBusy} autoFocus onClick={props.onStartOAuth}>
              {t(isBusy ? 'onboarding.credentials.waitingForAuth' : texts.action)}
            </Button>
            {texts.hint && !copilotDeviceCode && <p className="mt-2">{t(texts.hint)}</p>}
          </div>
        )}
        {copilotDeviceCode && <DeviceCode {...copilotDeviceCode} />}
        {isSignedIn && (
          <p className="tone-success" role="status">
            {t('onboarding.credentials.copilotConnected')}
          </p>
        )}
        <AuthCodeForm
          formId={CODE_FORM}
          status={credentialStatus}
          errorMessage={errorMessage}
          isWaitingForCode={isWaitingForCode}
          onSubmitAuthCode={props.onSubmitAuthCode}
        />
      </div>
    </StepCard>
  );
}

/**
 * Shows the code to enter on the verification page. A click on the code copies it, and a separate
 * button opens the page.
 */
function DeviceCode({ userCode, verificationUri }: CopilotDeviceCode) {
  const t = useT();
  const copy = async () => {
    try {
      // Writing to the clipboard can be refused, so success is announced only after the promise
      // has resolved.
      await navigator.clipboard.writeText(userCode);
      toast.success(t('onboarding.credentials.copiedToClipboard'));
    } catch {
      toast.error(t('toast.copyFailed'));
    }
  };
  return (
    <div>
      <p>{t('onboarding.credentials.enterCodeOnGitHub')}</p>
      <button type="button" className="device-code" onClick={() => void copy()} title={t('common.copy')}>
        {userCode}
        <Copy />
      </button>
      <Button onClick={() => void openUrl(verificationUri)}>
        <ExternalLink className="icon-small" />
        {t('common.openLink')}
      </Button>
    </div>
  );
}
