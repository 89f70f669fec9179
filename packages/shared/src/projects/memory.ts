import { appendFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs';
import { debug } from '../utils/debug.ts';
import { estimateTokensDensityAware } from '../utils/large-response.ts';
import { cutText } from '../utils/text.ts';
import { getProjectMemoryPath, getProjectPath } from './paths.ts';

const DEFAULT_TOKEN_CAP = 5000;

/** Newer notes stand at the end, and say more about the present. */
const HEAD_SHARE = 0.3;

export interface AppendedMemoryEntry {
  path: string;
  /** As written. */
  heading: string;
  bytesAppended: number;
}

/**
 * The notes that agents share in a project, for a prompt: without their middle where they are long. Null when there are
 * none.
 */
export function loadProjectMemory(
  workspaceRootPath: string,
  slug: string,
  tokenCap: number = DEFAULT_TOKEN_CAP,
): string | null {
  const file = getProjectMemoryPath(workspaceRootPath, slug);
  if (!existsSync(file)) return null;
  let text: string;
  try {
    text = readFileSync(file, 'utf8');
  } catch (error) {
    debug('[loadProjectMemory] Failed to read MEMORY.md:', slug, error);
    return null;
  }
  return text.trim() ? omitMiddle(text, tokenCap) : null;
}

/** Adds a note under a heading. Only ever appends, so that sessions of one project never lose each other's notes. */
export function appendProjectMemoryEntry(
  workspaceRootPath: string,
  slug: string,
  heading: string,
  note: string,
): AppendedMemoryEntry {
  const path = getProjectMemoryPath(workspaceRootPath, slug);
  mkdirSync(getProjectPath(workspaceRootPath, slug), { recursive: true });
  const present = existsSync(path) ? readFileSync(path, 'utf8') : '';
  const separator = present === '' ? '' : present.endsWith('\n') ? '\n' : '\n\n';
  const oneLine = heading.replace(/\s+/g, ' ').trim();
  const entry = `${separator}## ${oneLine}\n\n${note.trim()}\n`;
  appendFileSync(path, entry);
  return { path, heading: oneLine, bytesAppended: Buffer.byteLength(entry) };
}

function omitMiddle(text: string, tokenCap: number): string {
  const tokens = estimateTokensDensityAware(text);
  if (tokens <= tokenCap) return text;
  const marker = `\n\n…[MEMORY.md is over the ${tokenCap}-token cap; its middle is omitted]…\n\n`;
  const budget = Math.max(0, tokenCap - estimateTokensDensityAware(marker));
  const characters = Math.floor((budget * text.length) / tokens);
  const headLength = Math.floor(characters * HEAD_SHARE);
  const tail = text.slice(text.length - (characters - headLength));
  // Half a character at the beginning would make the prompt invalid.
  return cutText(text, headLength).trimEnd() + marker + tail.replace(/^[\udc00-\udfff]/, '').trimStart();
}
