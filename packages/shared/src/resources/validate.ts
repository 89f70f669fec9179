/*
 * Turns a received value into a list of readable problems, where an empty list means it can be
 * used as a bundle. The outer fields are checked first, then the three kinds of entries go through
 * one shared loop, which handles names and duplicates and leaves the rest to a check for that
 * kind. Problems are gathered rather than stopping at the first, and each entry's message starts
 * with its position, such as `skills[2]`.
 */
import { MAX_BUNDLE_SIZE_BYTES, validateBundleFile } from '../utils/bundle-files.ts';
import { isRecord } from '../utils/records.ts';
import { isSafeSlugSegment } from '../utils/slug.ts';
import type { ResourceBundle, ResourceKinds } from './types.ts';

type Entry = Record<string, unknown>;

/** Reports everything that is wrong with a received value; never throws. */
export function validateResourceBundle(value: unknown, kinds: ResourceKinds): { valid: boolean; errors: string[] } {
  const errors = findProblems(value, kinds);
  return { valid: errors.length === 0, errors };
}

/**
 * Inspects no entries itself. `errors` must be the list that `validateResourceBundle` gave for
 * this same value, or the narrowed type is unfounded.
 */
export function isValidResourceBundle(value: unknown, errors: readonly string[]): value is ResourceBundle {
  return errors.length === 0 && isRecord(value);
}

function findProblems(value: unknown, kinds: ResourceKinds): string[] {
  if (!isRecord(value)) return ['Bundle is not an object'];
  const errors: string[] = [];
  if (value.version !== 1) errors.push(`Unsupported bundle version: ${value.version}`);
  if (typeof value.exportedAt !== 'number') errors.push('Missing or invalid exportedAt');
  const { resources } = value;
  // With no record to walk, the entry and size checks are skipped, but problems found so far are
  // kept.
  if (!isRecord(resources)) return [...errors, 'Missing or invalid resources'];

  errors.push(
    ...entryProblems(resources, 'sources', 'slug', (entry, slug, prefix) => sourceProblems(entry, slug, prefix)),
    ...entryProblems(resources, 'skills', 'slug', (entry, slug, prefix) => skillProblems(entry, slug, prefix, kinds)),
    ...entryProblems(resources, 'automations', 'id', (entry, _id, prefix) => automationProblems(entry, prefix, kinds)),
  );
  // `JSON.stringify` throws on cycles and BigInts, which becomes an ordinary problem here. The
  // size is in UTF-8 bytes of the compact JSON, so 'é' counts as 2.
  try {
    const size = Buffer.byteLength(JSON.stringify(value));
    if (size > MAX_BUNDLE_SIZE_BYTES) errors.push(`Bundle size ${size} exceeds max ${MAX_BUNDLE_SIZE_BYTES}`);
  } catch {
    errors.push('Bundle is not serializable');
  }
  return errors;
}

/** What a kind of entry checks after its name; `unsafe` makes the rest of the entry not worth checking. */
interface EntryProblems {
  unsafe?: string | undefined;
  others: string[];
}

function entryProblems(
  resources: Entry,
  kind: 'sources' | 'skills' | 'automations',
  key: 'slug' | 'id',
  check: (entry: Entry, name: string, prefix: string) => EntryProblems,
): string[] {
  const entries = resources[kind];
  // An absent kind was not chosen and is fine; null is not absent and is reported as not being an
  // array.
  if (entries === undefined) return [];
  if (!Array.isArray(entries)) return [`resources.${kind} must be an array`];
  // One set per kind, so a source and a skill may share a slug.
  const seen = new Set<string>();
  return entries.flatMap((entry: unknown, index) => {
    const prefix = `${kind}[${index}]`;
    if (!isRecord(entry)) return [`${prefix}: not an object`];
    const name = entry[key];
    if (typeof name !== 'string' || !name) return [`${prefix}: missing or invalid ${key}`];
    const { unsafe, others } = check(entry, name, prefix);
    if (unsafe) return [`${prefix}: ${unsafe}`];
    // With slug 'a' at positions 0 and 1, only the second is reported, as `sources[1]: duplicate
    // slug 'a'`, followed by its other problems. An unsafe name has already returned, so it never
    // enters the set.
    const duplicate = seen.has(name) ? [`${prefix}: duplicate ${key} '${name}'`] : [];
    seen.add(name);
    return [...duplicate, ...others];
  });
}

function sourceProblems(entry: Entry, slug: string, prefix: string): EntryProblems {
  if (!isSafeSlugSegment(slug)) return { unsafe: `unsafe source slug '${slug}'`, others: [] };
  const { config } = entry;
  const others: string[] = [];
  if (!isRecord(config)) {
    others.push(`${prefix}: missing or invalid config`);
  } else if (typeof config.slug === 'string' && config.slug !== slug) {
    others.push(`${prefix}: config.slug '${config.slug}' does not match entry slug '${slug}'`);
  }
  return { others: [...others, ...fileProblems(entry.files, prefix)] };
}

function skillProblems(entry: Entry, slug: string, prefix: string, kinds: ResourceKinds): EntryProblems {
  if (!kinds.isValidSkillSlug(slug)) return { unsafe: `unsafe skill slug '${slug}'`, others: [] };
  // A value that is no array counts as empty here, so `some` can run; `fileProblems` reports the
  // wrong type. The match is exact: `docs/SKILL.md` does not count.
  const files: unknown[] = Array.isArray(entry.files) ? entry.files : [];
  const hasSkillFile = files.some((file) => isRecord(file) && file.relativePath === 'SKILL.md');
  return {
    others: [...fileProblems(entry.files, prefix), ...(hasSkillFile ? [] : [`${prefix}: missing SKILL.md`])],
  };
}

function automationProblems({ event, matcher }: Entry, prefix: string, kinds: ResourceKinds): EntryProblems {
  const others: string[] = [];
  if (typeof event !== 'string' || !event) others.push(`${prefix}: missing or invalid event`);
  else if (!kinds.isAutomationEvent(event)) others.push(`${prefix}: unknown event type '${event}'`);
  // The record test must come first, because the next branch reads `matcher.actions`.
  if (!isRecord(matcher)) others.push(`${prefix}: missing or invalid matcher`);
  else if (!Array.isArray(matcher.actions) || matcher.actions.length === 0) {
    others.push(`${prefix}: matcher must have at least one action`);
  }
  return { others };
}

function fileProblems(files: unknown, prefix: string): string[] {
  if (!Array.isArray(files)) return [`${prefix}: files must be an array`];
  // Fresh for each entry, so every skill can have its own `SKILL.md`. It holds unknown values
  // because paths are added whether or not the file passed its check.
  const seen = new Set<unknown>();
  return files.flatMap((file: unknown, index) => {
    const place = `${prefix}.files[${index}]`;
    if (!isRecord(file)) return [`${place}: not an object`];
    const problem = validateBundleFile(file);
    const duplicate = seen.has(file.relativePath) ? [`${place}: duplicate path '${file.relativePath}'`] : [];
    seen.add(file.relativePath);
    return [...duplicate, ...(problem ? [`${place}: ${problem}`] : [])];
  });
}
