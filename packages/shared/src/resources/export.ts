/*
 * Gathers the chosen sources, skills and automations of a workspace into one JSON-ready bundle.
 * One warnings array is handed down through the steps, and each adds to it what it had to leave
 * out or strip. Sources and skills are folders, so both go through `selectFolders` and then carry
 * their files along; automations are entries of a single JSON file and are picked by id or name.
 * Source configs and automation matchers pass through the sanitizers before they enter the bundle.
 */
import { randomBytes } from 'node:crypto';
import { existsSync, readdirSync } from 'node:fs';
import { assertQuenlowManagedPath, joinQuenlowManagedPath } from '../config/paths.ts';
import { AUTOMATIONS_CONFIG_FILE } from '../ports/automations.ts';
import { collectDirectoryFiles, MAX_BUNDLE_SIZE_BYTES } from '../utils/bundle-files.ts';
import { messageOf } from '../utils/errors.ts';
import { readJsonFileSync, readJsonObject } from '../utils/files.ts';
import { assertSafeSlugSegment } from '../utils/slug.ts';
import { textOf } from '../utils/text.ts';
import { getWorkspaceSkillsPath, getWorkspaceSourcesPath } from '../workspaces/paths.ts';
import { sanitizeAutomationMatcher, sanitizeSourceConfig } from './sanitize.ts';
import type {
  AutomationEntry,
  ResourceBundle,
  ResourceExportOptions,
  ResourceKinds,
  SkillEntry,
  SourceEntry,
} from './types.ts';

/**
 * Left out of the copied files because the record travels separately as the sanitized `config`;
 * copying the raw file too would carry along what the sanitizer removed.
 */
const SOURCE_RECORD = new Set(['config.json']);

/**
 * Collects resources for another workspace. What is missing or had to be left out stands in the warnings; only an unsafe
 * name fails the whole export.
 */
export function exportResources(
  workspaceRootPath: string,
  options: ResourceExportOptions,
  kinds: ResourceKinds,
): { bundle: ResourceBundle; warnings: string[] } {
  assertQuenlowManagedPath(workspaceRootPath);
  const warnings: string[] = [];
  const resources: ResourceBundle['resources'] = {};
  // A kind that was not asked for gets no key at all, so the receiver can tell it from a kind that
  // was asked for and came out empty.
  if (options.sources) resources.sources = exportSources(workspaceRootPath, options.sources, kinds, warnings);
  if (options.skills) resources.skills = exportSkills(workspaceRootPath, options.skills, kinds, warnings);
  if (options.automations) {
    const selected = options.automations === true ? 'all' : options.automations;
    resources.automations = exportAutomations(workspaceRootPath, selected, kinds, warnings);
  }
  const bundle: ResourceBundle = {
    version: 1,
    exportedAt: Date.now(),
    sourceWorkspace: readWorkspaceName(workspaceRootPath),
    resources,
  };
  // Measures UTF-8 bytes of the serialized form, not characters. Going over the limit only adds a
  // warning; the bundle is still returned.
  if (Buffer.byteLength(JSON.stringify(bundle)) > MAX_BUNDLE_SIZE_BYTES) {
    warnings.push('Bundle exceeds 100MB size limit');
  }
  return { bundle, warnings };
}

function exportSources(
  workspaceRootPath: string,
  selected: 'all' | string[],
  kinds: ResourceKinds,
  warnings: string[],
): SourceEntry[] {
  const root = getWorkspaceSourcesPath(workspaceRootPath);
  return selectFolders(root, selected, (slug) => assertSafeSlugSegment(slug, 'source'), warnings).flatMap((slug) => {
    const folder = joinQuenlowManagedPath(root, slug);
    if (!existsSync(folder)) {
      warnings.push(`Source '${slug}' not found, skipping`);
      return [];
    }
    const config = kinds.loadSourceConfig(workspaceRootPath, slug);
    if (!config) {
      warnings.push(`Source '${slug}' has invalid config, skipping`);
      return [];
    }
    const files = collectDirectoryFiles(folder, { skipFiles: SOURCE_RECORD });
    return [{ slug, config: sanitizeSourceConfig(config, warnings), files }];
  });
}

function exportSkills(
  workspaceRootPath: string,
  selected: 'all' | string[],
  kinds: ResourceKinds,
  warnings: string[],
): SkillEntry[] {
  const root = getWorkspaceSkillsPath(workspaceRootPath);
  const assertSlug = (slug: string) => {
    if (!kinds.isValidSkillSlug(slug)) throw new Error(`Invalid skill slug: ${JSON.stringify(slug)}`);
  };
  return selectFolders(root, selected, assertSlug, warnings).flatMap((slug) => {
    const folder = joinQuenlowManagedPath(root, slug);
    if (!existsSync(folder)) {
      warnings.push(`Skill '${slug}' not found, skipping`);
      return [];
    }
    const files = collectDirectoryFiles(folder);
    // The path must match exactly, so a `sub/SKILL.md` does not make the folder a skill.
    if (!files.some((file) => file.relativePath === 'SKILL.md')) {
      warnings.push(`Skill '${slug}' missing SKILL.md, skipping`);
      return [];
    }
    return [{ slug, files }];
  });
}

/** A bad name in a given list is the caller's fault; a folder of such a name is left out of "all". */
function selectFolders(
  root: string,
  selected: 'all' | string[],
  assertSlug: (slug: string) => void,
  warnings: string[],
): string[] {
  if (!existsSync(root)) return [];
  if (selected !== 'all') {
    // Throws at the first bad name, before a path is built from any of them.
    selected.forEach(assertSlug);
    return selected;
  }
  const folders = readdirSync(root, { withFileTypes: true }).filter((entry) => entry.isDirectory());
  return folders.flatMap(({ name }) => {
    // Dot folders are passed over without a warning; among them are the `.tmp-` folders that an
    // import fills before moving them into place.
    if (name.startsWith('.')) return [];
    try {
      assertSlug(name);
      return [name];
    } catch (error) {
      warnings.push(`${messageOf(error)}, skipping`);
      return [];
    }
  });
}

function exportAutomations(
  workspaceRootPath: string,
  selected: 'all' | string[],
  kinds: ResourceKinds,
  warnings: string[],
): AutomationEntry[] {
  const entries = readAutomationEntries(workspaceRootPath, kinds, warnings);
  const chosen = selected === 'all' ? entries : selectAutomations(entries, selected, warnings);
  // Copies each entry with a sanitized matcher. The label in the warnings is the name, or the id
  // for a nameless automation.
  return chosen.map((entry) => ({
    ...entry,
    matcher: sanitizeAutomationMatcher(entry.matcher, entry.name || entry.id, warnings),
  }));
}

function readAutomationEntries(workspaceRootPath: string, kinds: ResourceKinds, warnings: string[]): AutomationEntry[] {
  const file = joinQuenlowManagedPath(workspaceRootPath, AUTOMATIONS_CONFIG_FILE);
  if (!existsSync(file)) {
    warnings.push('No automations.json found in workspace');
    return [];
  }
  let stored: unknown;
  try {
    stored = readJsonFileSync(file);
  } catch (error) {
    warnings.push(`Failed to read automations.json: ${messageOf(error)}`);
    return [];
  }
  // From here on the validator's `config` is used, not the raw JSON, so the entries have the shape
  // it vouches for.
  const { valid, errors, config } = kinds.validateAutomationsConfig(stored);
  if (!valid || !config) {
    warnings.push(`automations.json is invalid: ${errors.join('; ')}`);
    return [];
  }
  return Object.entries(config.automations).flatMap(([event, matchers]) =>
    matchers.map((matcher) => {
      // A matcher without an id, or with an empty one, gets a random one that is not written back
      // to the workspace. It differs at the next export, so such an automation can be selected
      // only by name.
      const id = matcher.id || generateAutomationId();
      // The id goes into both the entry and its matcher so that the two agree. An empty name is
      // left out.
      return { id, ...(matcher.name && { name: matcher.name }), event, matcher: { ...matcher, id } };
    }),
  );
}

/** By id or by name, each automation once. */
function selectAutomations(entries: AutomationEntry[], selectors: string[], warnings: string[]): AutomationEntry[] {
  // Compares by object identity: with the selectors `m1` and `Same`, an automation that has both
  // that id and that name is added once. The order follows the selectors, not the file.
  const chosen = new Set<AutomationEntry>();
  for (const selector of selectors) {
    const matches = entries.filter((entry) => entry.id === selector || entry.name === selector);
    if (matches.length === 0) {
      warnings.push(`Automation selector '${selector}' did not match any automation`);
    } else if (matches.length > 1 && !matches.some((entry) => entry.id === selector)) {
      warnings.push(`Automation name '${selector}' matched ${matches.length} automations`);
    }
    for (const entry of matches) chosen.add(entry);
  }
  return [...chosen];
}

export function generateAutomationId(): string {
  // Three bytes give six hex digits, such as `0fa31c`.
  return randomBytes(3).toString('hex');
}

function readWorkspaceName(workspaceRootPath: string): string | undefined {
  // Without a readable config object the name is looked up in an empty one, so the export goes on.
  const config: { name?: unknown } = readJsonObject(joinQuenlowManagedPath(workspaceRootPath, 'config.json')) ?? {};
  return textOf(config.name);
}
