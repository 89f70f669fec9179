import { isRecord } from '@orvik/shared/utils/records';
import { parseJson } from '../../markdown/blocks/deep-parse-json.ts';

/** What tools say of their calls can hold anything: these read what is expected of it. */
export function toRecord(value: unknown): Record<string, unknown> | undefined {
  return isRecord(value) ? value : undefined;
}

/** The object that a JSON text holds, if it does. */
export function parseRecord(text: string | undefined): Record<string, unknown> | undefined {
  if (!text?.trimStart().startsWith('{')) return undefined;
  try {
    return toRecord(parseJson(text));
  } catch {
    return undefined;
  }
}

export function toText(value: unknown): string {
  return typeof value === 'string' ? value : value === undefined || value === null ? '' : String(value);
}

export function toNumber(value: unknown): number | undefined {
  return typeof value === 'number' ? value : undefined;
}
