/*
 * Reports whether stored credentials are usable, with at most one issue. The store is read first,
 * and only if that succeeds is the default connection looked up and its credentials checked. A
 * store that can't be read is classified by the text of its error, while a failing lookup of the
 * connection yields no issue.
 */
import { getDefaultLlmConnection, getLlmConnection } from '../config/llm-storage.ts';
import { debug } from '../utils/debug.ts';
import { messageOf } from '../utils/errors.ts';
import { type CredentialManager, getCredentialManager } from './manager.ts';

export interface CredentialHealthIssue {
  type: 'decryption_failed' | 'file_corrupted' | 'no_default_credentials';
  /** For the user. */
  message: string;
  error?: string;
}

export interface CredentialHealth {
  healthy: boolean;
  issues: CredentialHealthIssue[];
}

/** Whether the store can be read and the default connection has what it needs. Never rejects. */
export async function checkCredentialHealth(
  credentials: CredentialManager = getCredentialManager(),
): Promise<CredentialHealth> {
  let issue: CredentialHealthIssue | undefined;
  try {
    // The manager's other reads turn a store error into an empty result, so without this call a
    // damaged store would look like missing credentials.
    await credentials.verifyReadable();
    issue = await checkDefaultConnection(credentials);
  } catch (error) {
    issue = describeStoreFailure(messageOf(error));
  }
  return { healthy: !issue, issues: issue ? [issue] : [] };
}

async function checkDefaultConnection(credentials: CredentialManager): Promise<CredentialHealthIssue | undefined> {
  try {
    const connection = getLlmConnection(getDefaultLlmConnection() ?? '');
    if (!connection || (await credentials.hasLlmCredentials(connection.slug, connection.authType))) return undefined;
    const message = `No credentials found for default connection "${connection.name}".`;
    return { type: 'no_default_credentials', message };
  } catch (error) {
    debug('[credentials] Skipping default connection check - config not available', messageOf(error));
    return undefined;
  }
}

function describeStoreFailure(error: string): CredentialHealthIssue {
  // Tested before the JSON pattern, so a text that matches both, such as "decrypt: unexpected
  // end", gives `decryption_failed`.
  if (/decrypt|cipher|authentication tag/i.test(error)) {
    const message = 'Credentials from another machine detected. Please re-authenticate.';
    return { type: 'decryption_failed', message, error };
  }
  // Changes only the wording: both cases share the type `file_corrupted`.
  const isDamaged = /json|parse|unexpected/i.test(error);
  const message = isDamaged ? 'Credential file is corrupted.' : 'Failed to read credentials.';
  return { type: 'file_corrupted', message: `${message} Please re-authenticate.`, error };
}
