/*
 * Merges received automations into the workspace's automations file and then drops the recorded
 * runs of those it replaced. The merge happens on an in-memory copy, which is validated as a whole
 * and written in one step, so a failure before that leaves the file as it was. The set of
 * overwritten ids links the two halves: merging fills it, and the clean-up of the run files reads
 * it after the write.
 */
import { existsSync, readFileSync } from 'node:fs';
import { joinQuenlowManagedPath } from '../config/paths.ts';
import { AUTOMATIONS_CONFIG_FILE } from '../ports/automations.ts';
import { debug } from '../utils/debug.ts';
import { messageOf } from '../utils/errors.ts';
import { atomicWriteFileSync, readJsonFileSync } from '../utils/files.ts';
import { isRecord } from '../utils/records.ts';
import { generateAutomationId } from './export.ts';
import type {
  AutomationEntry,
  AutomationsRecord,
  ImportBucketResult,
  ResourceImportMode,
  ResourceKinds,
} from './types.ts';

/** Files with a line for each run, and the fields by which a line names its automation. */
const RUN_FILES = [
  { name: 'automations-history.jsonl', idFields: ['id', 'matcherId', 'automationId'] },
  { name: 'automations-retry-queue.jsonl', idFields: ['matcherId', 'automationId'] },
];

/** Merges automations into the workspace's file: all of them, or none when the result would not be valid. */
export function importAutomations(
  workspaceRootPath: string,
  entries: readonly AutomationEntry[],
  mode: ResourceImportMode,
  kinds: ResourceKinds,
  result: ImportBucketResult,
): void {
  const file = joinQuenlowManagedPath(workspaceRootPath, AUTOMATIONS_CONFIG_FILE);
  const overwritten = new Set<string>();
  try {
    const merged = loadExisting(file, mode, kinds, result);
    for (const entry of entries) mergeEntry(merged.automations, entry, mode, overwritten, result);
    // Checks the merged whole, existing automations included, since the result is what gets
    // stored.
    const { valid, errors } = kinds.validateAutomationsConfig(merged);
    if (!valid) throw new Error(`Merged automations config is invalid: ${errors.join('; ')}`);
    writeAutomations(file, merged);
  } catch (error) {
    // Merging has already noted entries as imported or skipped, but nothing was stored, so those
    // notes are withdrawn and every entry is reported as failed with the same reason.
    result.imported = [];
    result.skipped = [];
    result.failed = entries.map((entry) => ({ id: labelOf(entry), error: messageOf(error) }));
    return;
  }
  // Reached only after the new file is written, so runs are not cleared for a replacement that
  // failed.
  if (overwritten.size === 0) return;
  for (const { name, idFields } of RUN_FILES) {
    filterJsonlByMatcherIds(joinQuenlowManagedPath(workspaceRootPath, name), idFields, overwritten);
  }
  result.warnings.push(`Cleared history/retry entries for ${overwritten.size} overwritten automation(s)`);
}

function loadExisting(
  file: string,
  mode: ResourceImportMode,
  kinds: ResourceKinds,
  result: ImportBucketResult,
): AutomationsRecord {
  const empty: AutomationsRecord = { version: 2, automations: {} };
  if (!existsSync(file)) return empty;
  let stored: unknown;
  try {
    stored = readJsonFileSync(file);
  } catch (error) {
    const reason = messageOf(error);
    // In skip mode existing content must survive, so an unreadable file stops the import instead
    // of being replaced.
    if (mode !== 'overwrite') throw new Error(`Cannot read existing automations.json: ${reason}`);
    result.warnings.push(`Existing automations.json is unreadable (${reason}), starting fresh in overwrite mode`);
    return empty;
  }
  const { valid, errors, config } = kinds.validateAutomationsConfig(stored);
  if (valid && config) {
    // The file's own version number is kept; 2 stands in when it is absent or not a number.
    const version = isRecord(stored) && typeof stored.version === 'number' ? stored.version : 2;
    // A deep copy, because merging splices these arrays and must not alter the validator's result.
    return { version, automations: structuredClone(config.automations) };
  }
  if (mode !== 'overwrite')
    throw new Error(`Cannot merge into invalid existing automations.json: ${errors.join('; ')}`);
  result.warnings.push('Existing automations.json is invalid, starting fresh in overwrite mode');
  return empty;
}

function mergeEntry(
  automations: AutomationsRecord['automations'],
  entry: AutomationEntry,
  mode: ResourceImportMode,
  overwritten: Set<string>,
  result: ImportBucketResult,
): void {
  const id = entry.id || generateAutomationId();
  // Looks under all events, since the incoming automation may belong to another one. With `m1`
  // stored under `LabelAdd` and arriving under `SchedulerTick`, the old matcher is removed from
  // the first and the new one appended to the second.
  const existing = Object.entries(automations).find(([, matchers]) => matchers.some((matcher) => matcher.id === id));
  if (existing) {
    if (mode === 'skip') {
      result.skipped.push(labelOf(entry));
      return;
    }
    const [event, matchers] = existing;
    matchers.splice(
      matchers.findIndex((matcher) => matcher.id === id),
      1,
    );
    // An event whose last matcher was removed is dropped rather than left with an empty list.
    if (matchers.length === 0) delete automations[event];
    overwritten.add(id);
  }
  // `id` comes after the spread so that it wins over an id inside the matcher.
  automations[entry.event] = [...(automations[entry.event] ?? []), { ...entry.matcher, id }];
  result.imported.push(labelOf(entry));
}

function writeAutomations(file: string, record: AutomationsRecord): void {
  try {
    atomicWriteFileSync(file, `${JSON.stringify(record, null, 2)}\n`);
  } catch (error) {
    throw new Error(`Failed to write automations.json: ${messageOf(error)}`);
  }
}

/** Removes the runs of automations that have been replaced. Lines that are no JSON stay. */
function filterJsonlByMatcherIds(file: string, idFields: readonly string[], ids: ReadonlySet<string>): void {
  if (!existsSync(file)) return;
  try {
    // Also drops blank lines, including the empty piece after the final newline.
    const lines = readFileSync(file, 'utf8').split('\n').filter(Boolean);
    const kept = lines.filter((line) => !namesAny(line, idFields, ids));
    atomicWriteFileSync(file, kept.map((line) => `${line}\n`).join(''));
  } catch (error) {
    // Only logged: the automations are already stored, and a failed clean-up must not turn that
    // into a failed import.
    debug('[resources] Failed to clear runs of replaced automations:', file, error);
  }
}

function namesAny(line: string, idFields: readonly string[], ids: ReadonlySet<string>): boolean {
  try {
    const run: unknown = JSON.parse(line);
    // One matching field is enough. The fields differ by file because in the retry queue `id` is
    // not taken as the automation's: in `{"id":"r","matcherId":"m1"}` only `m1` counts.
    return isRecord(run) && idFields.some((field) => typeof run[field] === 'string' && ids.has(run[field]));
  } catch {
    return false;
  }
}

function labelOf(entry: AutomationEntry): string {
  return entry.name || entry.id;
}
