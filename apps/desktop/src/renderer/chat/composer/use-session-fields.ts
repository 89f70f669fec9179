import { useAtomValue } from 'jotai';
import { selectAtom } from 'jotai/utils';
import { useMemo } from 'react';
import { sessionAtomFamily } from '../../app/session/atoms.ts';
import type { WindowSession } from '../../app/session/types.ts';

/** A session as its composer sees it. */
export interface SessionFields extends Omit<WindowSession, 'messages'> {
  isNew: boolean;
}

/** The same record until one of its fields changes: an answer that streams in does not draw the composer anew. */
export function useSessionFields(sessionId: string): SessionFields | null {
  const fieldsAtom = useMemo(() => selectAtom(sessionAtomFamily(sessionId), toFields, hasSameFields), [sessionId]);
  return useAtomValue(fieldsAtom);
}

function toFields(session: WindowSession | null): SessionFields | null {
  if (!session) return null;
  const { messages, ...fields } = session;
  return { ...fields, isNew: messages.length === 0 && !session.lastMessageRole };
}

function hasSameFields(a: SessionFields | null, b: SessionFields | null): boolean {
  if (!a || !b) return a === b;
  const entries = Object.entries(a);
  const others = new Map<string, unknown>(Object.entries(b));
  return entries.length === others.size && entries.every(([key, value]) => Object.is(value, others.get(key)));
}
