import { getRandomValues } from 'node:crypto';
import { basename } from 'node:path';
import { ADJECTIVES, NOUNS } from './words.ts';

/** The parts of an id like "250314-swift-falcon-2". */
export interface ParsedSessionId {
  /** "250314" */
  datePrefix: string;
  /** Midnight of that day in local time. */
  date: Date;
  /** "swift-falcon" */
  slug: string;
  /** Number that tells apart two ids of one day with the same words. */
  suffix?: number;
}

const SESSION_ID_PATTERN = /^[\w-]+$/;
const HUMAN_READABLE_ID = /^((\d\d)(\d\d)(\d\d))-([a-z]+-[a-z]+)(?:-(\d+))?$/;

const MAX_ATTEMPTS = 100;
const MAX_SUFFIX = 99;

/** An id that none of the existing sessions has. */
export function generateUniqueSessionId(existingIds: Iterable<string>, date: Date = new Date()): string {
  const taken = new Set(existingIds);
  const prefix = generateDatePrefix(date);
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    const id = `${prefix}-${generateHumanSlug()}`;
    if (!taken.has(id)) return id;
    for (let suffix = 2; suffix <= MAX_SUFFIX; suffix++) {
      if (!taken.has(`${id}-${suffix}`)) return `${id}-${suffix}`;
    }
  }
  return `${prefix}-${generateHumanSlug()}-${random().toString(16).slice(0, 4)}`;
}

export function generateDatePrefix(date: Date = new Date()): string {
  const parts = [date.getFullYear() % 100, date.getMonth() + 1, date.getDate()];
  return parts.map((part) => String(part).padStart(2, '0')).join('');
}

export function generateHumanSlug(): string {
  return `${ADJECTIVES[random() % ADJECTIVES.length]}-${NOUNS[random() % NOUNS.length]}`;
}

/** Null for ids of another form, which are just as good. */
export function parseSessionId(sessionId: string): ParsedSessionId | null {
  const [, datePrefix, year, month, day, slug, suffix] = HUMAN_READABLE_ID.exec(sessionId) ?? [];
  if (!datePrefix || !slug) return null;
  const date = new Date(2000 + Number(year), Number(month) - 1, Number(day));
  return { datePrefix, date, slug, ...(suffix && { suffix: Number(suffix) }) };
}

/** @contract */
export function isHumanReadableId(sessionId: string): boolean {
  return parseSessionId(sessionId) !== null;
}

/** Guards an id before it becomes part of a path. */
export function validateSessionId(sessionId: unknown): asserts sessionId is string {
  if (typeof sessionId !== 'string' || !sessionId) throw new Error('Security Error: Session ID is required');
  if (basename(sessionId) !== sessionId) {
    throw new Error('Security Error: Invalid session ID - path traversal detected');
  }
  if (!SESSION_ID_PATTERN.test(sessionId)) throw new Error('Security Error: Invalid session ID format');
}

/** @contract */
export function sanitizeSessionId(sessionId: unknown): string {
  return typeof sessionId === 'string' ? basename(sessionId) : '';
}

function random(): number {
  return getRandomValues(new Uint32Array(1))[0] ?? 0;
}
