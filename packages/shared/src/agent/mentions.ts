/** What a message refers to in brackets; each list without repeats, in the order of first mention. */
interface ParsedMentions {
  skills: string[];
  /** Mentioned slugs that name no skill. */
  invalidSkills: string[];
  sources: string[];
  files: string[];
  folders: string[];
}

export interface MentionToken {
  type: 'source' | 'skill' | 'file' | 'folder';
  /** Slug or path. */
  id: string;
  /** With its brackets. */
  fullMatch: string;
  startIndex: number;
}

/** A skill may be qualified by where it comes from: "[skill:My Workspace:report]". */
const SKILL = /\[skill:(?:[\w .-]+:)?([\w-]+)\]/g;
const SOURCE = /\[source:([\w-]+)\]/g;
// No path is longer, or goes on in the next line: a bracket that nobody closes must not swallow the text after it.
const FILE = /\[file:([^\]\r\n]{1,4096})\]/g;
const FOLDER = /\[folder:([^\]\r\n]{1,4096})\]/g;

export function parseMentions(
  text: string,
  skillSlugs: readonly string[],
  sourceSlugs: readonly string[],
): ParsedMentions {
  const skills = mentioned(text, SKILL);
  return {
    skills: skills.filter((slug) => skillSlugs.includes(slug)),
    invalidSkills: skills.filter((slug) => !skillSlugs.includes(slug)),
    sources: mentioned(text, SOURCE).filter((slug) => sourceSlugs.includes(slug)),
    files: mentioned(text, FILE),
    folders: mentioned(text, FOLDER),
  };
}

/** Every mention in its place; brackets around an unknown slug are no mention but text. */
export function findMentionTokens(
  text: string,
  skillSlugs: readonly string[],
  sourceSlugs: readonly string[],
): MentionToken[] {
  const [searched] = splitAfterLast(text, ']');
  const find = (type: MentionToken['type'], pattern: RegExp, known?: readonly string[]): MentionToken[] =>
    [...searched.matchAll(pattern)].flatMap(({ 0: fullMatch, 1: id, index: startIndex }) =>
      id !== undefined && (known?.includes(id) ?? true) ? [{ type, id, fullMatch, startIndex }] : [],
    );
  const tokens = [
    ...find('skill', SKILL, skillSlugs),
    ...find('source', SOURCE, sourceSlugs),
    ...find('file', FILE),
    ...find('folder', FOLDER),
  ].sort((a, b) => a.startIndex - b.startIndex);
  // A path may hold what looks like another mention.
  let end = 0;
  return tokens.filter(({ startIndex, fullMatch }) => {
    if (startIndex < end) return false;
    end = startIndex + fullMatch.length;
    return true;
  });
}

/** Puts skill mentions in plain words; `names` leads from a slug to the name that the user sees. */
export function resolveSkillMentions(text: string, names: ReadonlyMap<string, string>): string {
  return text.replace(SKILL, (_, slug: string) => `[Mentioned skill: ${names.get(slug) ?? slug} (slug: ${slug})]`);
}

export function resolveSourceMentions(text: string): string {
  return text.replace(SOURCE, (_, slug: string) => `[Mentioned source: ${slug}]`);
}

/** Puts file and folder mentions in plain words; relative paths belong to the working directory. */
export function resolveFileMentions(text: string, workingDirectory: string): string {
  const describe = (kind: string) => (_: string, path: string) => {
    const name = path.slice(path.lastIndexOf('/') + 1) || path;
    return `[Mentioned ${kind}: ${name} (at ${isAbsolute(path) ? path : joinPath(workingDirectory, path)})]`;
  };
  const [searched, rest] = splitAfterLast(text, ']');
  return searched.replace(FILE, describe('file')).replace(FOLDER, describe('folder')) + rest;
}

/** What a message may hold besides words, each with its end. */
const MARKUP: readonly [markup: RegExp, end: string][] = [
  [/<edit_request>[\s\S]*?<\/edit_request>/g, '</edit_request>'],
  [/<[^>]+>/g, '>'],
  [SKILL, ']'],
  [SOURCE, ']'],
  [FILE, ']'],
  [FOLDER, ']'],
];

/** A message's own words in one line: without tags, edit requests and mentions. */
export function toPlainWords(message: string): string {
  const words = MARKUP.reduce((text, [markup, end]) => {
    const [searched, rest] = splitAfterLast(text, end);
    return searched.replace(markup, '') + rest;
  }, message);
  return words.replace(/\s+/g, ' ').trim();
}

function mentioned(text: string, pattern: RegExp): string[] {
  const [searched] = splitAfterLast(text, ']');
  return [...new Set([...searched.matchAll(pattern)].flatMap((match) => match[1] ?? []))];
}

/**
 * The part of a text in which markup can end, and the rest. In the rest a pattern would look for an end again and again,
 * which takes very long in a large text.
 */
function splitAfterLast(text: string, end: string): [searched: string, rest: string] {
  const last = text.lastIndexOf(end);
  const length = last === -1 ? 0 : last + end.length;
  return [text.slice(0, length), text.slice(length)];
}

/** Judges by form alone: the text may come from a window on another system. */
function isAbsolute(path: string): boolean {
  return /^(?:[/~]|\\\\|[A-Za-z]:[\\/])/.test(path);
}

function joinPath(folder: string, path: string): string {
  const separator = folder.includes('\\') ? '\\' : '/';
  return folder.endsWith(separator) ? folder + path : folder + separator + path;
}
