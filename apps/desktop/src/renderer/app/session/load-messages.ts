import type { Getter, Setter } from 'jotai';
import type { WindowSession } from './types.ts';

/**
 * Fetches a session's transcript unless the window has it. Resolves to the window's copy, or to null when the server no
 * longer knows the session; it is then gone from the window's list too. Rejects when the server can't be asked.
 * @contract
 */
export function loadSessionMessages(
  _get: Getter,
  _set: Setter,
  sessionId: string,
  _options: { force?: boolean } = {},
): Promise<WindowSession | null> {
  return Promise.reject(new Error(`Not there yet: ${sessionId}`));
}
