/*
 * Shows a one-field form while a sign-in waits for its code, and otherwise just the error of the
 * sign-in, if there is one. The typed text lives here until it is submitted; status and error come
 * from the parent.
 */
import { useState } from 'react';
import { useT } from '../../ui/i18n.ts';
import { TextField } from '../../ui/kit/Field.tsx';
import type { CredentialStatus } from '../connections/connection-setup.ts';
import { StepError } from './StepCard.tsx';

export interface AuthCodeFormProps {
  status: CredentialStatus;
  errorMessage: string | undefined;
  isWaitingForCode: boolean;
  onSubmitAuthCode: (code: string) => void;
  /** For a submit button elsewhere in the card. */
  formId?: string | undefined;
}

/** Takes the code that a sign-in page shows. */
export function AuthCodeForm(props: AuthCodeFormProps) {
  const { status, errorMessage, isWaitingForCode, onSubmitAuthCode, formId = 'auth-code-form' } = props;
  const t = useT();
  const [code, setCode] = useState('');
  // A message left over from an earlier attempt stays hidden unless the status is 'error' now.
  const error = status === 'error' && errorMessage;
  if (!isWaitingForCode) return error ? <StepError>{error}</StepError> : null;
  return (
    <form
      id={formId}
      onSubmit={(event) => {
        event.preventDefault();
        // Pasted codes often carry blanks: ' abc ' goes out as 'abc', and blanks alone send
        // nothing.
        if (code.trim()) onSubmitAuthCode(code.trim());
      }}
    >
      <TextField
        autoFocus
        autoComplete="off"
        spellCheck={false}
        className="font-mono"
        label={t('apiSetup.authorizationCode')}
        placeholder={t('apiSetup.pasteAuthCode')}
        value={code}
        onValueChange={setCode}
        disabled={status === 'validating'}
        error={error}
      />
    </form>
  );
}
