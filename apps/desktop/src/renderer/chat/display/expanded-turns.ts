/*
 * Keeps, for the session on show, the sets of open turns and open activity groups in React state
 * and mirrors each change to localStorage. Reading goes through load, which turns a session's
 * stored arrays into sets. Both setters go through change, which merges the new part into the
 * latest state and stores the result under that session's id. All sessions share one JSON object,
 * so store reads it afresh before writing it back whole.
 */
import { useCallback, useMemo, useState } from 'react';

const STORAGE_KEY = 'orvik-expanded-turns';
/** Those opened longest ago are forgotten first. */
const MAX_SESSIONS = 200;

interface Entry {
  turns: string[];
  groups: string[];
  lastAccessed: number;
}

interface Expanded {
  sessionId: string | undefined;
  turns: ReadonlySet<string>;
  groups: ReadonlySet<string>;
}

export interface ExpandedTurns {
  expandedTurns: ReadonlySet<string>;
  toggleTurn: (key: string, isExpanded: boolean) => void;
  expandedActivityGroups: ReadonlySet<string>;
  setExpandedActivityGroups: (groups: ReadonlySet<string>) => void;
}

/** Which work logs of a session are open; the next window finds them so. */
export function useExpandedTurns(sessionId: string | undefined): ExpandedTurns {
  const [state, setState] = useState(() => load(sessionId));
  let expanded = state;
  // Setting state during render makes React render again before it paints, so the last session's
  // turns never show under the new one. The local copy serves the current pass.
  if (expanded.sessionId !== sessionId) {
    expanded = load(sessionId);
    setState(expanded);
  }
  const change = useCallback((next: (known: Expanded) => Partial<Expanded>) => {
    // Merging into the latest state, not the rendered one, keeps both of two changes made in the
    // same tick.
    setState((known) => {
      const changed = { ...known, ...next(known) };
      store(changed);
      return changed;
    });
  }, []);
  const toggleTurn = useCallback(
    (key: string, isExpanded: boolean) => {
      change(({ turns }) => ({
        turns: new Set(isExpanded ? [...turns, key] : [...turns].filter((other) => other !== key)),
      }));
    },
    [change],
  );
  const setExpandedActivityGroups = useCallback((groups: ReadonlySet<string>) => change(() => ({ groups })), [change]);
  const { turns: expandedTurns, groups: expandedActivityGroups } = expanded;
  return useMemo(
    () => ({ expandedTurns, toggleTurn, expandedActivityGroups, setExpandedActivityGroups }),
    [expandedTurns, toggleTurn, expandedActivityGroups, setExpandedActivityGroups],
  );
}

function load(sessionId: string | undefined): Expanded {
  const entry = sessionId === undefined ? undefined : readAll()[sessionId];
  return { sessionId, turns: new Set(entry?.turns), groups: new Set(entry?.groups) };
}

function store({ sessionId, turns, groups }: Expanded): void {
  if (sessionId === undefined) return;
  const { [sessionId]: known, ...others } = readAll();
  const isEmpty = turns.size === 0 && groups.size === 0;
  // A session with nothing open and no entry leaves the storage untouched.
  if (isEmpty && !known) return;
  // One place is held for the current session: 199 others plus this one make 200.
  const kept = Object.entries(others)
    .sort(([, a], [, b]) => b.lastAccessed - a.lastAccessed)
    .slice(0, MAX_SESSIONS - 1);
  const entry: Entry = { turns: [...turns], groups: [...groups], lastAccessed: Date.now() };
  // Closing the last open turn or group drops the session's entry.
  const all = Object.fromEntries(isEmpty ? kept : [[sessionId, entry], ...kept]);
  localStorage.setItem(STORAGE_KEY, JSON.stringify(all));
}

/** Another version of the window may have written anything. */
function readAll(): Record<string, Entry> {
  try {
    const all: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '{}');
    return Object.fromEntries(Object.entries(Object(all)).filter((pair): pair is [string, Entry] => isEntry(pair[1])));
  } catch {
    return {};
  }
}

function isEntry(value: unknown): value is Entry {
  if (typeof value !== 'object' || value === null) return false;
  return 'turns' in value && Array.isArray(value.turns) && 'groups' in value && Array.isArray(value.groups);
}
