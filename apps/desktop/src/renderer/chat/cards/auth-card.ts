/*
 * Holds the logic of the authentication cards apart from their markup: titles, the provider's
 * name, the fields to show and the shape of the answer. The field names set by getCredentialFields
 * are the keys under which the form stores its values and toCredentialResponse reads them, so a
 * name must be changed in both places.
 */
import type { CredentialInputMode, CredentialInputResponse, SourceAuthRequest } from '@orvik/shared/protocol/messages';
import { t } from '../../ui/i18n.ts';

/**
 * A missing type gets the same title as a credential request.
 */
export function getAuthCardTitle(type: SourceAuthRequest['type'] | undefined, name = ''): string {
  switch (type) {
    case 'oauth':
      return t('chat.authCard.titleOAuth', { name });
    case 'oauth-google':
      return t('chat.authCard.titleGoogle', { name });
    case 'oauth-slack':
      return t('chat.authCard.titleSlack', { name });
    case 'oauth-microsoft':
      return t('chat.authCard.titleMicrosoft', { name });
    default:
      return t('chat.authCard.titleCredential', { name });
  }
}

/** Whose page the user signs in on. */
export function getSignInProvider({ type, sourceName }: SourceAuthRequest): string {
  const providers = { 'oauth-google': 'Google', 'oauth-slack': 'Slack', 'oauth-microsoft': 'Microsoft' };
  // The generic oauth kind names no provider, so the source's name is used. The check also narrows
  // the type to the keys of the table.
  return type === 'oauth' || type === 'credential' ? sourceName : providers[type];
}

export interface CredentialField {
  /** Name of the value in the answer; of the header, where there are several. */
  name: string;
  label: string;
  isSecret: boolean;
  isRequired: boolean;
}

/** What the user types in for a credential of the given kind. */
export function getCredentialFields(request: SourceAuthRequest): CredentialField[] {
  const { mode, labels = {}, headerNames = [], headerName, passwordRequired = true } = request;
  if (mode === 'basic') {
    return [
      {
        name: 'username',
        label: labels.username ?? t('chat.credentials.username'),
        isSecret: false,
        isRequired: true,
      },
      {
        name: 'password',
        label: labels.password ?? t('chat.credentials.password'),
        isSecret: true,
        isRequired: passwordRequired,
      },
    ];
  }
  // Each header's name serves as both key and label, so the collected values already form a map of
  // headers.
  if (mode === 'multi-header' && headerNames.length > 0) {
    return headerNames.map((name) => ({ name, label: name, isSecret: true, isRequired: true }));
  }
  const label = labels.credential ?? headerName ?? t('pages.auth.credentialLabel');
  return [{ name: 'value', label, isSecret: true, isRequired: true }];
}

export function toCredentialResponse(
  mode: CredentialInputMode | undefined,
  values: Readonly<Record<string, string>>,
): CredentialInputResponse {
  // The password is passed as typed, since blanks may belong to it; one that was left out becomes
  // an empty string.
  if (mode === 'basic') return { username: values.username?.trim(), password: values.password ?? '' };
  return mode === 'multi-header' ? { headers: { ...values } } : { value: values.value?.trim() };
}
