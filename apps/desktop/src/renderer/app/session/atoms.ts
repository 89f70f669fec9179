import type { PermissionRequest, SourceAuthRequest } from '@orvik/shared/protocol/messages';
import { atom } from 'jotai';
import { atomFamily } from 'jotai-family';
import type { SessionMeta, SessionOptions, WindowSession } from './types.ts';

// Maps and sets are replaced, never changed in place.

/** By session id; null until the window has learnt of the session. Remove a deleted session's atom. */
export const sessionAtomFamily = atomFamily((_sessionId: string) => atom<WindowSession | null>(null));

/** By session id, in the server's order; without background sessions, which no list shows. */
export const sessionMetaMapAtom = atom<ReadonlyMap<string, SessionMeta>>(new Map());

/** Until then an empty list means nothing. */
export const isSessionListLoadedAtom = atom(false);

/** Sessions whose messages came from the server. */
export const loadedSessionIdsAtom = atom<ReadonlySet<string>>(new Set<string>());

/** What a session's agent waits for, oldest first. */
export const permissionRequestsAtomFamily = atomFamily((_sessionId: string) => atom<readonly PermissionRequest[]>([]));

export const authRequestsAtomFamily = atomFamily((_sessionId: string) => atom<readonly SourceAuthRequest[]>([]));

/** By session id; `useSessionOptions` reads them. */
export const sessionOptionsAtom = atom<ReadonlyMap<string, SessionOptions>>(new Map());
