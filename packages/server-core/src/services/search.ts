import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { resolveRipgrepPath } from '@orvik/shared/agent/backend/runtime-paths';
import type { SessionSearchMatch, SessionSearchResult } from '@orvik/shared/protocol/session-records';
import type { Logger } from '@orvik/shared/utils/debug';
import { safeJsonParse } from '@orvik/shared/utils/files';
import { z } from 'zod';
import { createScopedLogger } from '../runtime/platform.ts';

const TIMEOUT_MS = 5_000;
const MAX_LINES_PER_SESSION = 10;
const MAX_MATCHES_PER_SESSION = 3;
/** Further sessions are found, but come without their matches. */
const MAX_SESSIONS_WITH_MATCHES = 50;
const SNIPPET_LENGTH = 150;

/** A line of the searcher's output that reports a matching line of a file. */
const matchRecord = z.object({
  type: z.literal('match'),
  data: z.object({
    path: z.object({ text: z.string() }),
    lines: z.object({ text: z.string() }),
    line_number: z.number(),
  }),
});

/** Searches what users and agents wrote, without loading a session. One search runs at a time, for all clients. */
export class SessionSearch {
  readonly #log: Logger;
  #running: ChildProcess | undefined;

  constructor(logger: Logger) {
    this.#log = createScopedLogger(logger, 'search');
  }

  /** Sessions by the number of messages found. A newer search ends this one, which then gives what it has. */
  async search(query: string, sessionsFolder: string, { searchId = '' } = {}): Promise<SessionSearchResult[]> {
    if (!query.trim()) return [];
    const ripgrep = resolveRipgrepPath();
    if (!ripgrep) throw new Error('The text searcher (ripgrep) is not installed');
    if (!existsSync(sessionsFolder)) {
      this.#log.warn('Sessions directory not found:', sessionsFolder);
      return [];
    }
    const startedAt = Date.now();
    const found = new Map<string, SessionSearchResult>();
    try {
      await this.#run(ripgrep, searchArguments(query, sessionsFolder), (line) => collect(found, line, query));
    } catch (error) {
      // Such as a query that is too long for a command line.
      this.#log.error('ripgrep error:', error);
    }
    this.#log.info('complete', { searchId, durationMs: Date.now() - startedAt, sessions: found.size });
    return [...found.values()].sort((a, b) => b.matchCount - a.matchCount);
  }

  dispose(): void {
    this.#running?.kill();
    this.#running = undefined;
  }

  async #run(program: string, args: string[], onLine: (line: string) => void): Promise<void> {
    this.dispose();
    const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'pipe'], timeout: TIMEOUT_MS, windowsHide: true });
    this.#running = child;
    createInterface({ input: child.stdout }).on('line', (line) => {
      try {
        onLine(line);
      } catch (error) {
        // A transcript may hold a damaged line.
        this.#log.debug('Skipped a line of ripgrep:', error);
      }
    });
    createInterface({ input: child.stderr }).on('line', (line) => this.#log.warn('ripgrep stderr:', line));
    return new Promise((resolve, reject) => {
      child.on('error', reject);
      child.on('close', () => {
        if (this.#running === child) {
          this.#running = undefined;
          if (child.killed) this.#log.warn(`Search timed out after ${TIMEOUT_MS}ms`);
        }
        resolve();
      });
    });
  }
}

/** The query counts literally, and only in the text of a user's or an agent's message. */
function searchArguments(query: string, sessionsFolder: string): string[] {
  const literal = JSON.stringify(query)
    .slice(1, -1)
    .replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
  const type = '"type":"(user|assistant)"';
  const content = `"content":"([^"\\\\]|\\\\.)*${literal}`;
  const options = ['--no-config', '--json', '--ignore-case', '--max-count', String(MAX_LINES_PER_SESSION)];
  // A workspace may be a repository that ignores its sessions.
  const files = ['--no-ignore', '--glob', '**/session.jsonl'];
  return [...options, ...files, '-e', `${content}.*${type}|${type}.*${content}`, sessionsFolder];
}

function collect(found: Map<string, SessionSearchResult>, line: string, query: string): void {
  const record = matchRecord.safeParse(safeJsonParse(line));
  if (!record.success) return;
  const { path, lines, line_number: lineNumber } = record.data.data;
  const sessionId = path.text.split(/[/\\]/).at(-2);
  // The first line is the session's header.
  if (!sessionId || lineNumber === 1) return;
  if (lines.text.includes('"isIntermediate":true') || lines.text.includes('base64')) return;

  const result = found.get(sessionId) ?? { sessionId, matchCount: 0, matches: [] };
  found.set(sessionId, result);
  result.matchCount++;
  if (found.size <= MAX_SESSIONS_WITH_MATCHES && result.matches.length < MAX_MATCHES_PER_SESSION) {
    result.matches.push({ sessionId, lineNumber, ...cutSnippet(lines.text, query) });
  }
}

function cutSnippet(line: string, query: string): Pick<SessionSearchMatch, 'snippet' | 'matchText'> {
  const content = z.object({ content: z.string() }).parse(safeJsonParse(line)).content.replaceAll('\n', ' ');
  const position = Math.max(0, content.toLowerCase().indexOf(query.toLowerCase()));
  const start = Math.max(0, position - SNIPPET_LENGTH / 2);
  const end = Math.min(content.length, start + SNIPPET_LENGTH);
  // Without the halves of characters that the ends cut through.
  const text = content.slice(start, end).replace(/^\p{Surrogate}|\p{Surrogate}$/gu, '');
  return {
    snippet: `${start > 0 ? '...' : ''}${text}${end < content.length ? '...' : ''}`,
    matchText: content.slice(position, position + query.length),
  };
}
