import type { SessionEvent } from '@orvik/shared/protocol/session-events';
import type { Session } from '@orvik/shared/protocol/session-records';
import type { Getter, Setter } from 'jotai';
import {
  authRequestsAtomFamily,
  loadedSessionIdsAtom,
  permissionRequestsAtomFamily,
  sessionAtomFamily,
  sessionMetaMapAtom,
  sessionOptionsAtom,
} from './atoms.ts';
import { isSameMeta, toSessionMeta } from './meta.ts';
import { processAgentEvent, type SessionEffect } from './process-event.ts';
import { storeSessionOptions, toSessionOptions } from './session-options.ts';
import type { SessionMeta, WindowSession } from './types.ts';

/** Replaces the window's copy of a session, and what lists know of it. */
export function storeSession(get: Getter, set: Setter, session: WindowSession): void {
  set(sessionAtomFamily(session.id), session);
  const metas = get(sessionMetaMapAtom);
  const known = metas.get(session.id);
  // A session that is in no list stays out.
  if (!known) return;
  const meta = toSessionMeta(session);
  if (!isSameMeta(known, meta)) set(sessionMetaMapAtom, new Map(metas).set(session.id, meta));
}

/** What an event changes in the window. The caller runs the effects; new sessions it has to fetch. */
export function applySessionEvent(get: Getter, set: Setter, event: SessionEvent): SessionEffect[] {
  const { sessionId } = event;
  if (event.type === 'session_deleted') {
    forgetSession(get, set, sessionId);
    return [];
  }
  const known = get(sessionAtomFamily(sessionId)) ?? createUnknownSession(sessionId);
  const { session, effects } = processAgentEvent(event, known);
  if (session !== known) storeSession(get, set, session);
  if (event.type === 'permission_mode_changed') {
    storeSessionOptions(get, set, sessionId, { permissionMode: event.permissionMode });
  }
  updateRequests(get, set, event);
  return effects;
}

/** An event of a session that the window has yet to hear of, such as one that another window creates. */
function createUnknownSession(id: string): WindowSession {
  const times = { createdAt: Date.now(), lastUsedAt: Date.now() };
  const places = { workspaceId: '', workspaceName: '', workspaceRootPath: '', sessionFolderPath: '' };
  return { id, ...times, ...places, messages: [], isProcessing: false, supportsBranching: true };
}

function updateRequests(get: Getter, set: Setter, event: SessionEvent): void {
  const permissions = permissionRequestsAtomFamily(event.sessionId);
  const signIns = authRequestsAtomFamily(event.sessionId);
  switch (event.type) {
    case 'permission_request':
      set(permissions, withRequest(get(permissions), event.request));
      break;
    case 'tool_result': {
      // Answered, perhaps in another window.
      const open = get(permissions).filter(({ requestId }) => requestId !== `perm-${event.toolUseId}`);
      if (open.length < get(permissions).length) set(permissions, open);
      break;
    }
    case 'complete':
    case 'interrupted': {
      // Only a sub-agent in the background still waits: its calls are open.
      const calls = get(sessionAtomFamily(event.sessionId))?.messages.filter(
        ({ toolStatus }) => toolStatus === 'executing',
      );
      const open = get(permissions).filter(({ requestId }) =>
        calls?.some(({ toolUseId }) => requestId === `perm-${toolUseId}`),
      );
      if (open.length < get(permissions).length) set(permissions, open);
      break;
    }
    case 'auth_request':
      set(signIns, withRequest(get(signIns), event.request));
      break;
    case 'auth_completed':
      set(
        signIns,
        get(signIns).filter(({ requestId }) => requestId !== event.requestId),
      );
      break;
  }
}

/** A request comes again to a window that lists or loads the session, and keeps its turn. */
function withRequest<Request extends { requestId: string }>(open: readonly Request[], request: Request): Request[] {
  const index = open.findIndex(({ requestId }) => requestId === request.requestId);
  return index === -1 ? [...open, request] : open.with(index, request);
}

export interface SessionListUpdate {
  /** Without transcripts. */
  sessions: readonly Session[];
  /** Drop the window's sessions that are not among them. */
  removeMissing: boolean;
}

/** Takes over what the server says of its sessions; transcripts that the window has stay. */
export function applySessionList(get: Getter, set: Setter, { sessions, removeMissing }: SessionListUpdate): void {
  const before = get(sessionMetaMapAtom);
  const options = new Map(get(sessionOptionsAtom));
  const metas = new Map<string, SessionMeta>();
  for (const fields of sessions) {
    const session = { ...fields, messages: get(sessionAtomFamily(fields.id))?.messages ?? [] };
    set(sessionAtomFamily(fields.id), session);
    options.set(fields.id, toSessionOptions(session));
    if (!session.hidden) metas.set(fields.id, toSessionMeta(session));
  }
  const missing = [...before].filter(([id]) => !metas.has(id));
  if (!removeMissing) for (const [id, meta] of missing) metas.set(id, meta);
  set(sessionMetaMapAtom, metas);
  set(sessionOptionsAtom, options);
  if (removeMissing) for (const [id] of missing) forgetSession(get, set, id);
}

export function forgetSession(get: Getter, set: Setter, sessionId: string): void {
  set(sessionMetaMapAtom, without(get(sessionMetaMapAtom), sessionId));
  set(sessionOptionsAtom, without(get(sessionOptionsAtom), sessionId));
  setLoaded(get, set, sessionId, false);
  // A panel may still show the session: it keeps the atom, and must learn of the end.
  set(sessionAtomFamily(sessionId), null);
  set(permissionRequestsAtomFamily(sessionId), []);
  set(authRequestsAtomFamily(sessionId), []);
  for (const family of [sessionAtomFamily, permissionRequestsAtomFamily, authRequestsAtomFamily]) {
    family.remove(sessionId);
  }
}

function without<Value>(map: ReadonlyMap<string, Value>, key: string): ReadonlyMap<string, Value> {
  if (!map.has(key)) return map;
  const rest = new Map(map);
  rest.delete(key);
  return rest;
}

export function setLoaded(get: Getter, set: Setter, sessionId: string, isLoaded: boolean): void {
  const loaded = get(loadedSessionIdsAtom);
  if (loaded.has(sessionId) === isLoaded) return;
  set(loadedSessionIdsAtom, new Set(isLoaded ? [...loaded, sessionId] : [...loaded].filter((id) => id !== sessionId)));
}
