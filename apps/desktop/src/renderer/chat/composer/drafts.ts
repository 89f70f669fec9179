import type { Getter, Setter } from 'jotai';

/** Adds to what stands in the session's composer, after a blank line; never replaces it. */
export async function addToDraft(_get: Getter, _set: Setter, _sessionId: string, _text: string): Promise<void> {}
