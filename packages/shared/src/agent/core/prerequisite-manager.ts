/*
 * Decides whether a tool call may go ahead or must wait until the agent has read a file. A check
 * looks at pending skill files first, then at the source guide or browser guide that belongs to
 * the tool's name. Reads are recorded from Read calls and from shell commands that print files,
 * and they lift the matching block. Rejections are counted so that most blocks give way after one
 * refusal, and a reset forgets reads, counts and pending skills together.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { CONFIG_DIR } from '../../config/paths.ts';
import { getBrowserToolEnabled } from '../../config/settings.ts';
import { getSourcePath } from '../../sources/paths.ts';
import { expandPath } from '../../utils/paths.ts';
import { isSafeSlugSegment } from '../../utils/slug.ts';
import type { PrerequisiteAnswer, PrerequisiteChecks } from './pre-tool-use-types.ts';
import { getBashReadPaths } from './shell-reads.ts';

interface PrerequisiteManagerConfig {
  workspaceRootPath: string;
  onDebug?: ((line: string) => void) | undefined;
}

interface Prerequisite {
  /**
   * Compared as plain text with the recorded reads, so both must be spelled the same way.
   */
  path: string;
  blockReason: string;
  /** Blocks every time; any other prerequisite blocks once and then lets the call through. */
  strict: boolean;
}

/**
 * A count of 1 still blocks and a count of 2 lets the call through, so an agent that can't read
 * the file isn't stuck for good.
 */
const MAX_REJECTIONS = 1;
/** The session's own tools come from this server; it has no guide. */
const EXEMPT_SLUGS = new Set(['session']);
const BROWSER_TOOLS_DOC_PATH = join(CONFIG_DIR, 'docs', 'browser-tools.md');

/** Makes the agent read certain files before it uses the tools that they explain. */
export class PrerequisiteManager implements PrerequisiteChecks {
  readonly #config: PrerequisiteManagerConfig;
  readonly #readFiles = new Set<string>();
  /**
   * Keys are a guide's path, or `skill:` with the joined list of pending files.
   */
  readonly #rejections = new Map<string, number>();
  readonly #pendingSkillPaths = new Set<string>();

  constructor(config: PrerequisiteManagerConfig) {
    this.#config = config;
  }

  /** Holds back every tool but Read until the skills' files have been read. */
  registerSkillPrerequisites(paths: Iterable<string>): void {
    // Expanded as in trackReadTool; otherwise a path with `~` would stay pending after its file
    // was read.
    for (const path of paths) this.#pendingSkillPaths.add(expandPath(path));
  }

  /**
   * Skills come first, and while they block, the tool's own guide isn't counted as refused, so it
   * still gets its full turn later.
   */
  checkPrerequisites(toolName: string): PrerequisiteAnswer {
    const skillAnswer = this.#checkSkills(toolName);
    if (!skillAnswer.allowed) return skillAnswer;

    for (const { path, blockReason, strict } of this.#prerequisitesOf(toolName)) {
      if (this.#readFiles.has(path)) continue;
      // Counted by file and not by tool: one refusal of `mcp__s__list` also uses up the refusal
      // for `api_s`. Strict ones are counted too, but the count doesn't decide for them.
      const count = this.#countRejection(path);
      if (!strict && count > MAX_REJECTIONS) {
        this.#debug(`Prerequisite given up: ${toolName} may run without ${path}`);
        continue;
      }
      this.#debug(
        `Prerequisite blocked (${strict ? 'strict' : `${count}/${MAX_REJECTIONS}`}): ${toolName} needs ${path}`,
      );
      return { allowed: false, blockReason };
    }
    return { allowed: true };
  }

  /** The same for a shell command, which may itself be the reading that is asked for. */
  checkBashPrerequisites(command: string): PrerequisiteAnswer {
    const printed = getBashReadPaths(command);
    // One pending skill file among the printed ones is enough to skip the check. Otherwise the
    // very command that the block message asks for would be refused.
    if (!printed.some((path) => this.#pendingSkillPaths.has(path))) {
      const answer = this.checkPrerequisites('Bash');
      if (!answer.allowed) return answer;
    }
    // Reached only when the command is let through, so a refused one leaves the read state as it
    // was.
    for (const path of printed) this.markRead(path, 'Bash');
    return { allowed: true };
  }

  /** Takes the input of a Read call. */
  trackReadTool(input: Readonly<Record<string, unknown>>): void {
    // `file_path` wins over `path`; a missing, empty or non-text value records nothing.
    const path = input.file_path ?? input.path;
    if (typeof path === 'string' && path !== '') this.markRead(expandPath(path), 'Read');
  }

  /**
   * Stores the path as given, so callers must expand it first.
   */
  markRead(path: string, how: 'Read' | 'Bash'): void {
    this.#readFiles.add(path);
    this.#pendingSkillPaths.delete(path);
    this.#debug(`File read through ${how}: ${path}`);
  }

  /** The model no longer knows what it has read. */
  resetReadState(): void {
    this.#readFiles.clear();
    this.#rejections.clear();
    // Skills that should still hold tools back after a reset have to be registered again.
    this.#pendingSkillPaths.clear();
    this.#debug('Read state reset');
  }

  hasRead(path: string): boolean {
    return this.#readFiles.has(expandPath(path));
  }

  #checkSkills(toolName: string): PrerequisiteAnswer {
    // Read has to stay free, as it is one of the ways to lift the block; it doesn't use up a
    // rejection either.
    if (this.#pendingSkillPaths.size === 0 || toolName === 'Read') return { allowed: true };
    const paths = [...this.#pendingSkillPaths].join(', ');
    // The key holds the whole list, so a changed list starts again at 1: with files b and a
    // pending, reading b leads to a new count for a alone.
    const count = this.#countRejection(`skill:${paths}`);
    if (count > MAX_REJECTIONS) {
      this.#debug(`Skill prerequisite given up: ${paths}`);
      // Giving up drops the files for all tools, not just for the one that asked.
      this.#pendingSkillPaths.clear();
      return { allowed: true };
    }
    this.#debug(`Skill prerequisite blocked (${count}/${MAX_REJECTIONS}): ${toolName} needs ${paths}`);
    return {
      allowed: false,
      blockReason: `You must read the skill instruction files before proceeding. Use Read or \`cat\` via Bash to read: ${paths}`,
    };
  }

  /**
   * Gives at most one prerequisite; a source guide goes before the browser guide. The disk and the
   * setting are asked on every call, so a guide that appears later takes effect at once.
   */
  #prerequisitesOf(toolName: string): Prerequisite[] {
    const guide = this.#findGuide(sourceSlugsOf(toolName));
    if (guide) {
      const blockReason = `You must read the source guide before using this tool. Read ${guide} first (Read tool or \`cat\` in Bash), then retry.`;
      return [{ path: guide, blockReason, strict: false }];
    }
    const isBrowserTool = toolName === 'browser_tool' || toolName === 'mcp__session__browser_tool';
    if (!isBrowserTool || !getBrowserToolEnabled() || !existsSync(BROWSER_TOOLS_DOC_PATH)) return [];
    const blockReason = `You must read the browser tools guide before using browser automation. Read ${BROWSER_TOOLS_DOC_PATH} first (Read tool or \`cat\` in Bash), then retry.`;
    return [{ path: BROWSER_TOOLS_DOC_PATH, blockReason, strict: true }];
  }

  #findGuide(slugs: readonly string[]): string | undefined {
    // The slug comes from a tool name and becomes part of a path, so one such as `..` must not get
    // as far as the join.
    return slugs
      .filter((slug) => isSafeSlugSegment(slug) && !EXEMPT_SLUGS.has(slug))
      .map((slug) => join(getSourcePath(this.#config.workspaceRootPath, slug), 'guide.md'))
      .find((path) => existsSync(path));
  }

  #countRejection(key: string): number {
    const count = (this.#rejections.get(key) ?? 0) + 1;
    this.#rejections.set(key, count);
    return count;
  }

  #debug(line: string): void {
    this.#config.onDebug?.(line);
  }
}

/** The source that a tool's name can mean. A slug may hold "__" itself, so the longest comes first. */
function sourceSlugsOf(toolName: string): string[] {
  if (toolName.startsWith('api_')) return [toolName.slice('api_'.length)];
  if (!toolName.startsWith('mcp__')) return [];
  // Drops `mcp` and the tool's own name: `mcp__s__t__list` leaves `s` and `t`, which the last line
  // turns into `s__t`, then `s`. A name with fewer than three parts leaves nothing.
  const parts = toolName.split('__').slice(1, -1);
  if (EXEMPT_SLUGS.has(parts[0] ?? '')) return [];
  return parts.map((_, index) => parts.slice(0, parts.length - index).join('__'));
}
