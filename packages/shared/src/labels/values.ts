import { flattenLabels } from './tree.ts';
import type { LabelNode, LabelValueType } from './types.ts';

/** Stands in a session's label entry between the label's id and a value: "priority::3". */
export const VALUE_SEPARATOR = '::';

export type LabelValue = string | number | Date;

export interface ParsedLabelEntry {
  id: string;
  /** As written; present whenever the entry has the separator, and possibly empty. */
  rawValue?: string;
  value?: LabelValue;
}

export interface LabelResolution {
  /** Entries that are right for the workspace. */
  resolved: string[];
  /** Inputs that were rejected, as given. */
  unknown: string[];
  /** Ids of all labels. */
  available: string[];
  /** Why, by rejected input. */
  reasons: Map<string, string>;
}

const DATE = /^\d{4}-\d\d-\d\d$/;
const DATE_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d$/;
const DECIMAL = /^-?\d+(?:\.\d+)?$/;

export function parseLabelEntry(entry: string): ParsedLabelEntry {
  const id = extractLabelId(entry);
  if (id === entry) return { id };
  const rawValue = entryValue(entry);
  return { id, rawValue, value: inferTypedValue(rawValue) };
}

export function extractLabelId(entry: string): string {
  const end = entry.indexOf(VALUE_SEPARATOR);
  return end === -1 ? entry : entry.slice(0, end);
}

/** Empty when the entry has no value. */
export function entryValue(entry: string): string {
  return entry.slice(extractLabelId(entry).length + VALUE_SEPARATOR.length);
}

export function formatLabelEntry(id: string, value?: LabelValue | null): string {
  if (value === undefined || value === null) return id;
  return `${id}${VALUE_SEPARATOR}${value instanceof Date ? formatTime(value) : value}`;
}

/** A date or a number where the text is one, else the text. */
export function inferTypedValue(rawValue: string): LabelValue {
  return parseTime(rawValue) ?? (DECIMAL.test(rawValue) ? Number(rawValue) : rawValue);
}

export function validateLabelValue(rawValue: string, valueType: LabelValueType | undefined): boolean {
  switch (valueType) {
    case 'string':
    case 'link':
      return true;
    case 'number':
      return DECIMAL.test(rawValue);
    case 'date':
      return parseTime(rawValue) !== undefined;
    default:
      return false;
  }
}

/** Decides whether two label entries mean the same. */
export class LabelEntrySet {
  readonly #ids = new Set<string>();
  readonly #values = new Set<string>();
  readonly #foldsCase: (labelId: string) => boolean;

  /** `foldsCase` tells for which labels "Alpha" and "alpha" are one value. */
  constructor(entries: Iterable<string> = [], foldsCase: (labelId: string) => boolean = () => false) {
    this.#foldsCase = foldsCase;
    for (const entry of entries) this.add(entry);
  }

  add(entry: string): void {
    this.#ids.add(extractLabelId(entry));
    if (entryValue(entry)) this.#values.add(this.#valueKey(entry));
  }

  /** An entry without a value is there when any entry of its label is. */
  has(entry: string): boolean {
    return entryValue(entry) ? this.#values.has(this.#valueKey(entry)) : this.#ids.has(extractLabelId(entry));
  }

  #valueKey(entry: string): string {
    const id = extractLabelId(entry);
    const value = entryValue(entry);
    return `${id}${VALUE_SEPARATOR}${this.#foldsCase(id) ? value.toLowerCase() : value}`;
  }
}

/** Texts compare without regard to case; numbers, dates and links exactly. */
export function foldsValueCase(labels: readonly LabelNode[]): (labelId: string) => boolean {
  const ids = stringValuedIds(flattenLabels(labels));
  return (labelId) => ids.has(labelId);
}

export function stringValuedIds(labels: readonly LabelNode[]): Set<string> {
  return new Set(labels.filter((label) => label.valueType === 'string').map((label) => label.id));
}

/**
 * The form in which a session's labels are stored: each once, no values where the label takes none, no bare label beside
 * one with a value. Labels that the workspace does not know stay as they are.
 */
export function canonicalizeSessionLabels(entries: readonly string[], labels: readonly LabelNode[]): string[] {
  const byId = new Map(flattenLabels(labels).map((label) => [label.id, label]));
  const rewritten = entries.map((entry) => {
    const id = extractLabelId(entry);
    const label = byId.get(id);
    return label && (!label.valueType || !entryValue(entry)) ? id : entry;
  });
  const idsWithValue = new Set(rewritten.filter((entry) => entry !== extractLabelId(entry)).map(extractLabelId));
  const kept = new LabelEntrySet([], foldsValueCase(labels));
  return rewritten.filter((entry) => {
    const isRepeatedByValue = byId.get(entry)?.valueType && idsWithValue.has(entry);
    if (isRepeatedByValue || kept.has(entry)) return false;
    kept.add(entry);
    return true;
  });
}

/** Checks labels that an agent wrote, by id or by name. */
export function resolveSessionLabels(inputs: readonly string[], labels: readonly LabelNode[]): LabelResolution {
  const all = flattenLabels(labels);
  const result: LabelResolution = {
    resolved: [],
    unknown: [],
    available: all.map((label) => label.id),
    reasons: new Map(),
  };
  for (const input of inputs) {
    const { id, rawValue } = parseLabelEntry(input);
    const label =
      all.find((candidate) => candidate.id === id) ??
      all.find((candidate) => candidate.name.toLowerCase() === id.toLowerCase());
    const reason = rejectionReason(id, rawValue, label);
    if (label && !reason) {
      result.resolved.push(formatLabelEntry(label.id, rawValue));
    } else {
      result.unknown.push(input);
      result.reasons.set(input, reason ?? '');
    }
  }
  return result;
}

function rejectionReason(id: string, rawValue: string | undefined, label: LabelNode | undefined): string | undefined {
  if (!label) return rawValue === undefined ? 'unknown label' : `label "${id}" is not configured`;
  if (rawValue === undefined) return undefined;
  if (!label.valueType) return `label "${label.id}" doesn't accept a value (no valueType configured)`;
  if (validateLabelValue(rawValue, label.valueType)) return undefined;
  return `label "${label.id}" expects a ${label.valueType} value, got "${rawValue}"`;
}

/** Undefined for a text that is no date, or one that the calendar does not have. */
function parseTime(text: string): Date | undefined {
  if (!DATE.test(text) && !DATE_TIME.test(text)) return undefined;
  const time = new Date(DATE.test(text) ? text : `${text}:00Z`);
  return !Number.isNaN(time.getTime()) && time.toISOString().startsWith(text) ? time : undefined;
}

/** In UTC, without a time at midnight. */
function formatTime(time: Date): string {
  const text = time.toISOString().slice(0, 'YYYY-MM-DDTHH:MM'.length);
  return text.endsWith('T00:00') ? text.slice(0, 'YYYY-MM-DD'.length) : text;
}
