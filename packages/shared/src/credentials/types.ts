export const VALID_CREDENTIAL_TYPES = [
  'anthropic_api_key',
  'claude_oauth',
  'server_token',
  'llm_api_key',
  'llm_oauth',
  'llm_iam',
  'llm_service_account',
  'workspace_oauth',
  'source_oauth',
  'source_bearer',
  'source_apikey',
  'source_basic',
  'messaging_bearer',
  'page_publish_token',
  'decision_api_key',
] as const;

export type CredentialType = (typeof VALID_CREDENTIAL_TYPES)[number];

/** Address of one secret. A field that the type does not use is ignored. */
export interface CredentialId {
  type: CredentialType;
  /** LLM connection types. */
  connectionSlug?: string;
  /** `workspace_oauth`, source, messaging and page types. */
  workspaceId?: string;
  /** Source types: the source's slug, or a fixed id of the subsystem that borrows the type. */
  sourceId?: string;
  /** Platform, page id or decision provider. */
  name?: string;
}

/** One secret with what is needed to use and renew it. Stored exactly as its writer gives it. */
export interface StoredCredential {
  value: string;
  refreshToken?: string;
  /** Expiry of the access token in `value`, in milliseconds since the epoch. */
  expiresAt?: number;
  idToken?: string;
  tokenType?: string;
  clientId?: string;
  clientSecret?: string;
  /** Origin of a Claude token: "native" for this application's own sign-in, else taken over from elsewhere. */
  source?: string;
  awsAccessKeyId?: string;
  awsRegion?: string;
  awsSessionToken?: string;
  gcpProjectId?: string;
  gcpRegion?: string;
  serviceAccountEmail?: string;
}

export interface CredentialFilter {
  type?: CredentialType;
  workspaceId?: string;
  name?: string;
}

const CREDENTIAL_DELIMITER = '::';

/** Stands in the place of the address of a type that has one entry only. */
const GLOBAL_PART = 'global';

const LLM_CREDENTIAL_TYPES: readonly CredentialType[] = ['llm_api_key', 'llm_oauth', 'llm_iam', 'llm_service_account'];

export const SOURCE_CREDENTIAL_TYPES: readonly CredentialType[] = [
  'source_oauth',
  'source_bearer',
  'source_apikey',
  'source_basic',
];

type AddressField = Exclude<keyof CredentialId, 'type'>;

/** The key of an entry inside the store. Parts are inserted unescaped. */
export function credentialIdToAccount(id: CredentialId): string {
  const parts = addressFields(id.type).map((field) => id[field] ?? '');
  const complete = parts.length > 0 && parts.every((part) => part !== '');
  return [id.type, ...(complete ? parts : [GLOBAL_PART])].join(CREDENTIAL_DELIMITER);
}

/** Null for a text that is no well-formed account. */
export function accountToCredentialId(account: string): CredentialId | null {
  const [typeText = '', ...parts] = account.split(CREDENTIAL_DELIMITER);
  if (!isValidCredentialType(typeText)) return null;
  const fields = addressFields(typeText);
  // A decision key named "global" shares its account with the nameless one and reads back without a name.
  const named = typeText !== 'decision_api_key' || (parts[0] !== '' && parts[0] !== GLOBAL_PART);
  if (fields.length > 0 && parts.length === fields.length && named) {
    const id: CredentialId = { type: typeText };
    fields.forEach((field, i) => {
      id[field] = parts[i] ?? '';
    });
    return id;
  }
  return parts.length === 1 && parts[0] === GLOBAL_PART ? { type: typeText } : null;
}

export function isValidCredentialType(type: string): type is CredentialType {
  return VALID_CREDENTIAL_TYPES.some((valid) => valid === type);
}

function addressFields(type: CredentialType): AddressField[] {
  if (LLM_CREDENTIAL_TYPES.includes(type)) return ['connectionSlug'];
  if (SOURCE_CREDENTIAL_TYPES.includes(type)) return ['workspaceId', 'sourceId'];
  switch (type) {
    case 'workspace_oauth':
      return ['workspaceId'];
    case 'messaging_bearer':
    case 'page_publish_token':
      return ['workspaceId', 'name'];
    case 'decision_api_key':
      return ['name'];
    default:
      return [];
  }
}
