import { atom } from 'jotai';
import type { SessionMeta } from '../session/types.ts';

/** What a session's menu asks for before it acts; `SessionDialogs` shows it. */
export const sessionDialogAtom = atom<{ type: 'rename' | 'delete'; sessions: readonly SessionMeta[] } | null>(null);
