/*
 * Answers a source's request for authentication in one of two ways, picked by the request's type.
 * The form collects the fields derived from the request and hands the shaped values to onResponse.
 * The sign-in starts an OAuth flow over the bridge and doesn't report success itself: it stays in
 * its waiting state until the card is taken away. Both answer a cancellation with the same
 * cancelled response.
 */
import type { CredentialInputResponse, SourceAuthRequest } from '@orvik/shared/protocol/messages';
import { KeyRound, LoaderCircle, Lock, LogIn } from 'lucide-react';
import { type FormEvent, useRef, useState } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { SecretField, TextField } from '../../ui/kit/Field.tsx';
import { getAuthCardTitle, getCredentialFields, getSignInProvider, toCredentialResponse } from './auth-card.ts';
import { Card, CardTip } from './card-parts.tsx';

export interface CredentialCardProps {
  request: SourceAuthRequest;
  onResponse: (response: CredentialInputResponse) => void;
}

/** What a source needs before the agent can use it: something typed in, or a sign-in in the browser. */
export function CredentialCard(props: CredentialCardProps) {
  // Each branch is a component of its own, so the state of the form and that of the sign-in stay
  // apart.
  return props.request.type === 'credential' ? <CredentialForm {...props} /> : <SignIn {...props} />;
}

function CredentialForm({ request, onResponse }: CredentialCardProps) {
  const t = useT();
  const { type, sourceName, description, hint, mode } = request;
  const fields = getCredentialFields(request);
  // Keyed by field name. A field that was never touched has no entry, so reads have to allow for
  // undefined.
  const [values, setValues] = useState<Readonly<Record<string, string>>>({});
  // A required value of nothing but blanks counts as missing. In basic mode with passwordRequired
  // false, a user name alone is enough.
  const isComplete = fields.every(({ name, isRequired }) => !isRequired || values[name]?.trim());
  const submit = (event: FormEvent) => {
    event.preventDefault();
    // Holds the rule on the submit path too, not just in the button's disabled state.
    if (isComplete) onResponse(toCredentialResponse(mode, values));
  };
  return (
    <Card
      tone="info"
      icon={<KeyRound />}
      title={getAuthCardTitle(type, sourceName)}
      aside={t('chat.credentials.authenticationRequired')}
    >
      <form className="contents" onSubmit={submit}>
        {description && <p>{description}</p>}
        {fields.map(({ name, label, isSecret }, index) => {
          // The hint stands under the last field only; in basic mode that is the password.
          const field = {
            label,
            description: index === fields.length - 1 ? hint : undefined,
            autoComplete: 'off',
            value: values[name] ?? '',
            // Builds on the latest values and not on those of this render, so changes to two
            // fields in one batch don't undo each other.
            onValueChange: (value: string) => setValues((known) => ({ ...known, [name]: value })),
          };
          return isSecret ? (
            <SecretField
              key={name}
              {...field}
              showLabel={t('chat.credentials.showValue')}
              hideLabel={t('chat.credentials.hideValue')}
            />
          ) : (
            <TextField key={name} {...field} />
          );
        })}
        <div className="actions">
          <Button type="submit" variant="primary" disabled={!isComplete}>
            {t('common.save')}
          </Button>
          <span className="fill" />
          <Button variant="ghost" onClick={() => onResponse({ cancelled: true })}>
            {t('common.cancel')}
          </Button>
        </div>
      </form>
      <CardTip icon={Lock}>{t('chat.authCard.encryptedAtRest')}</CardTip>
    </Card>
  );
}

/** The card goes when the server says how the sign-in ended. */
function SignIn({ request, onResponse }: CredentialCardProps) {
  const t = useT();
  const { type, sourceName, sourceSlug, sessionId, requestId: authRequestId, description } = request;
  const [isWaiting, setWaiting] = useState(false);
  const [error, setError] = useState<string>();
  // A ref and not state: a running call has to read the newest number after its await, where a
  // state value would still be the one from its own render.
  const attempts = useRef(0);
  const signIn = async (restart: boolean) => {
    // The first click takes 1, a restart takes 2. If call 1 then ends with an error, 1 is not 2,
    // so its result is dropped and the card goes on waiting for call 2.
    attempts.current += 1;
    const attempt = attempts.current;
    setWaiting(true);
    setError(undefined);
    const result = await bridge().performOAuth({ sourceSlug, sessionId, authRequestId, restart });
    // One that was started anew goes on in the next call.
    if (result.success || attempt !== attempts.current) return;
    // Reached just by the newest attempt, when it has failed. The button then offers a first start
    // again, with restart false.
    setWaiting(false);
    setError(result.error);
  };
  return (
    <Card
      tone="info"
      icon={isWaiting ? <LoaderCircle className="spin" /> : <LogIn />}
      title={isWaiting ? t('chat.authCard.authenticating', { name: sourceName }) : getAuthCardTitle(type, sourceName)}
    >
      {(isWaiting || description) && <p>{isWaiting ? t('chat.authCard.completeInBrowser') : description}</p>}
      {error && (
        <p className="text-destructive" role="alert">
          {error}
        </p>
      )}
      <div className="actions">
        {isWaiting ? (
          <Button onClick={() => void signIn(true)}>{t('chat.authCard.restartSignIn')}</Button>
        ) : (
          <Button variant="primary" onClick={() => void signIn(false)}>
            {t('chat.authCard.signInWith', { provider: getSignInProvider(request) })}
          </Button>
        )}
        <span className="fill" />
        <Button variant="ghost" onClick={() => onResponse({ cancelled: true })}>
          {t('common.cancel')}
        </Button>
      </div>
    </Card>
  );
}
