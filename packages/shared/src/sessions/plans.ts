/*
 * Turns plans into Markdown and back, and keeps these files in a session's plans folder. Saving
 * chooses a name, formats the plan and writes it; loading parses the text and uses the file name
 * as the plan's id. The parser relies on the headings, markers and blank lines that the formatter
 * puts out, so the two must change together. Names from callers are checked before they are joined
 * to the folder.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { basename } from 'node:path';
import { assertQuenlowManagedPath, joinQuenlowManagedPath } from '../config/paths.ts';
import { debug } from '../utils/debug.ts';
import { atomicWriteFileSync } from '../utils/files.ts';
import { getSessionPlansPath } from './paths.ts';

/** What an agent proposes to do, and the user refines and approves. */
export interface Plan {
  /**
   * For a plan that was read from a file, this is the file's name without ".md", so it differs
   * from the id the plan was saved with.
   */
  id: string;
  title: string;
  state: PlanState;
  /** Summary. */
  context: string;
  steps: PlanStep[];
  /** Written to the file, not read back. */
  refinementHistory?: PlanRefinement[] | undefined;
  /**
   * Not written as a field of its own; a plan that was read starts at 0 again.
   */
  refinementRound: number;
  /**
   * Milliseconds since 1970. Reading does not take the times from the file: both become the moment
   * of reading.
   */
  createdAt: number;
  updatedAt: number;
}

/**
 * Derived from the list, so that the type and the parser's check at run time cannot drift apart.
 */
export type PlanState = (typeof PLAN_STATES)[number];

export interface PlanStep {
  id: string;
  description: string;
  status: 'pending' | 'in_progress' | 'completed';
  /** Names the tools of the step. Written to the file, not read back. */
  details?: string | undefined;
}

export interface PlanRefinement {
  round: number;
  feedback: string;
  questions?: string[] | undefined;
}

export interface PlanFile {
  /** Without ".md". */
  name: string;
  path: string;
  /** 0 when the file is gone already. */
  modifiedAt: number;
}

const PLAN_STATES = ['creating', 'refining', 'ready', 'executing', 'completed', 'cancelled'] as const;
const MAX_SLUG_LENGTH = 40;
/**
 * A checkbox knows only two states, so a running step carries this text after its description.
 * Parsing takes it off again.
 */
const IN_PROGRESS = ' *(in progress)*';

/** Returns the path of the file. */
export function savePlanToFile(workspaceRootPath: string, sessionId: string, plan: Plan, fileName?: string): string {
  const folder = getSessionPlansPath(workspaceRootPath, sessionId);
  mkdirSync(folder, { recursive: true });
  // Only a generated name avoids existing files; a given one is used as it stands. The folder is
  // made first because the write goes into it.
  const path = joinQuenlowManagedPath(folder, `${planFileName(fileName ?? generatePlanFileName(plan, folder))}.md`);
  atomicWriteFileSync(path, formatPlanAsMarkdown(plan));
  return path;
}

/**
 * Null when the file is absent or cannot be read. An invalid name throws instead, because it is
 * checked before `readPlan` catches anything.
 */
export function loadPlanFromFile(workspaceRootPath: string, sessionId: string, fileName: string): Plan | null {
  const folder = getSessionPlansPath(workspaceRootPath, sessionId);
  return readPlan(joinQuenlowManagedPath(folder, `${planFileName(fileName)}.md`), fileName);
}

/** @contract */
export function loadPlanFromPath(path: string): Plan | null {
  assertQuenlowManagedPath(path);
  return readPlan(path, basename(path).replace('.md', '') || 'unknown');
}

/** Newest first. */
export function listPlanFiles(workspaceRootPath: string, sessionId: string): PlanFile[] {
  const folder = getSessionPlansPath(workspaceRootPath, sessionId);
  return planFileNames(folder)
    .map((file) => {
      const path = joinQuenlowManagedPath(folder, file);
      // The file may vanish between the listing of the folder and this call. It then counts as
      // oldest and is sorted last instead of making the whole list fail.
      const modifiedAt = statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
      return { name: file.replace('.md', ''), path, modifiedAt };
    })
    .sort((a, b) => b.modifiedAt - a.modifiedAt);
}

export function countPlanFiles(workspaceRootPath: string, sessionId: string): number {
  return planFileNames(getSessionPlansPath(workspaceRootPath, sessionId)).length;
}

/** @contract */
export function getMostRecentPlanFile(workspaceRootPath: string, sessionId: string): PlanFile | null {
  return listPlanFiles(workspaceRootPath, sessionId)[0] ?? null;
}

export function deletePlanFile(workspaceRootPath: string, sessionId: string, fileName: string): boolean {
  const folder = getSessionPlansPath(workspaceRootPath, sessionId);
  const path = joinQuenlowManagedPath(folder, `${planFileName(fileName)}.md`);
  // `rmSync` without `force` would throw for a missing file, which is an ordinary false here.
  if (!existsSync(path)) return false;
  rmSync(path);
  return true;
}

/** A name without ".md" that is free in the folder. */
export function generatePlanFileName(plan: Pick<Plan, 'title' | 'context'>, plansFolder: string): string {
  const slug = planSlug(plan.title || plan.context.slice(0, 50) || 'untitled');
  // The day is that of UTC, which can differ from the local one around midnight.
  const base = `${new Date().toISOString().slice(0, 10)}-${slug}`;
  let name = base;
  // Counting starts at 2: when "x.md" and "x-2.md" exist, the result is "x-3".
  for (let number = 2; existsSync(joinQuenlowManagedPath(plansFolder, `${name}.md`)); number++) {
    name = `${base}-${number}`;
  }
  return name;
}

export function formatPlanAsMarkdown(plan: Plan): string {
  const lines = [`# ${plan.title}`, '', `**Status:** ${plan.state}`, `**Created:** ${toIso(plan.createdAt)}`];
  // Equal times mean that the plan has not changed since it was made.
  if (plan.updatedAt !== plan.createdAt) lines.push(`**Updated:** ${toIso(plan.updatedAt)}`);
  lines.push('');
  if (plan.context) lines.push('## Summary', '', plan.context, '');
  lines.push('## Steps', '');
  for (const { status, description, details } of plan.steps) {
    const box = status === 'completed' ? '[x]' : '[ ]';
    lines.push(`- ${box} ${description}${status === 'in_progress' ? IN_PROGRESS : ''}`);
    // The indentation keeps this line from being taken for a step, as `parseSteps` accepts only
    // lines that start with "- [".
    if (details) lines.push(`  - Tools: ${details}`);
  }
  // This blank line ends the step list for the parser.
  lines.push('');
  if (plan.refinementHistory?.length) lines.push('## Refinement History', '');
  for (const { round, feedback, questions } of plan.refinementHistory ?? []) {
    lines.push(`### Round ${round}`, `**Feedback:** ${feedback}`);
    if (questions?.length) lines.push(`**Questions:** ${questions.join(', ')}`);
    lines.push('');
  }
  return lines.join('\n');
}

/** Reads what people and agents may have edited: whatever is missing gets a default. */
export function parsePlanFromMarkdown(markdown: string, planId: string): Plan {
  const lines = markdown.split('\n');
  // The space after the single "#" keeps headings such as "## Steps" from matching.
  const title = lines.find((line) => line.startsWith('# '))?.slice(2);
  const status = lines.find((line) => line.startsWith('**Status:**'))?.replace('**Status:**', '');
  // Both headings must fill their line exactly. Their sections begin two lines further on, past
  // the heading and the blank line after it: with "## Steps" at index 8, the first step is at
  // index 10. Without both headings the summary stays empty.
  const summaryAt = lines.indexOf('## Summary');
  const stepsAt = lines.indexOf('## Steps');
  const now = Date.now();
  return {
    id: planId,
    title: title?.trim() ?? 'Untitled Plan',
    state: PLAN_STATES.find((state) => state === status?.trim()) ?? 'ready',
    context:
      summaryAt === -1 || stepsAt === -1
        ? ''
        : lines
            .slice(summaryAt + 2, stepsAt)
            .join('\n')
            .trim(),
    steps: stepsAt === -1 ? [] : parseSteps(lines.slice(stepsAt + 2)),
    refinementRound: 0,
    createdAt: now,
    updatedAt: now,
  };
}

function parseSteps(lines: string[]): PlanStep[] {
  // The first blank line or heading ends the list; with neither, -1 becomes undefined and the
  // slice runs to the last line. Other lines are filtered out before the numbering, so the ids
  // have no gaps.
  const end = lines.findIndex((line) => line === '' || line.startsWith('##'));
  return lines
    .slice(0, end === -1 ? undefined : end)
    .filter((line) => line.startsWith('- ['))
    .map((line, index) => ({
      id: `step-${index + 1}`,
      description: line
        .replace(/^- \[[ x]\] /, '')
        .replace(IN_PROGRESS, '')
        .trim(),
      status: stepStatus(line),
    }));
}

function stepStatus(line: string): PlanStep['status'] {
  // A ticked box wins even if the line still has the progress marker.
  if (line.startsWith('- [x]')) return 'completed';
  return line.includes(IN_PROGRESS.trim()) ? 'in_progress' : 'pending';
}

/**
 * An absent and an unreadable file both give null; only the second leaves a debug message.
 */
function readPlan(path: string, planId: string): Plan | null {
  try {
    return existsSync(path) ? parsePlanFromMarkdown(readFileSync(path, 'utf8'), planId) : null;
  } catch (error) {
    debug('[plans] Failed to read plan:', path, error);
    return null;
  }
}

function planFileNames(folder: string): string[] {
  try {
    return readdirSync(folder).filter((file) => file.endsWith('.md'));
  } catch {
    // A session without a plans folder simply has no plans.
    return [];
  }
}

/** Guards a name from outside before it becomes part of a path. */
function planFileName(name: string): string {
  // Rejects an empty name, either kind of slash and the NUL character, so "../../secret" throws.
  // Dots may stay, since without a separator they cannot lead out of the folder once ".md"
  // follows.
  if (!name || /[\\/\0]/.test(name)) throw new Error(`Invalid plan file name: ${JSON.stringify(name)}`);
  return name;
}

function planSlug(text: string): string {
  // Forbidden characters go before spaces are joined: "What / Why" first becomes two words with
  // two spaces between them, then "what-why" with a single hyphen.
  const slug = text
    .toLowerCase()
    .replace(/[/\\:*?"<>|\u0000-\u001f\u007f]/g, '')
    .replace(/\s+/g, '-')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '')
    .trim();
  // The cut can fall just after a hyphen, which would otherwise end the name.
  return slug.length > MAX_SLUG_LENGTH ? slug.slice(0, MAX_SLUG_LENGTH).replace(/-$/, '') : slug;
}

function toIso(time: number): string {
  return new Date(time).toISOString();
}
