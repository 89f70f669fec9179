import { type Context, createContext, Script } from 'node:vm';

/** Far more than a sensible pattern needs on a long message. */
const TIME_LIMIT_MS = 100;

const SEARCH = new Script(`
  found = [];
  for (const match of text.matchAll(new RegExp(pattern, flags))) {
    found.push(Array.from(match, (group) => group ?? null));
    if (found.length === limit) break;
  }
`);

let context: Context | undefined;

export interface LimitedSearch {
  /** Each match with its capture groups; null for a group that took no part. */
  matches: (string | null)[][];
  /** The pattern is invalid or took too long; `matches` holds what was found before. */
  error?: unknown;
}

/**
 * Finds a pattern that a user wrote. Some take practically for ever on some texts, and nothing else in the process would
 * run meanwhile; only a script of its own can be stopped.
 */
export function searchWithTimeLimit(text: string, pattern: string, flags: string, limit: number): LimitedSearch {
  context ??= createContext({});
  Object.assign(context, { text, pattern, flags, limit, found: [] });
  try {
    SEARCH.runInContext(context, { timeout: TIME_LIMIT_MS });
    return { matches: readMatches(context.found) };
  } catch (error) {
    return { matches: readMatches(context.found), error };
  } finally {
    Object.assign(context, { text: '', found: [] });
  }
}

function readMatches(found: unknown): (string | null)[][] {
  if (!Array.isArray(found)) return [];
  return found.map((groups: unknown[]) => Array.from(groups, (group) => (typeof group === 'string' ? group : null)));
}
