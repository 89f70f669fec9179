import type { AutomationHistoryEntry } from '../ports/automations.ts';
import { cutText } from '../utils/text.ts';

const FIELD_MAX_LENGTH = 2000;

/** The history line of a prompt that an automation sent, or did not send. */
export function createPromptHistoryEntry(run: {
  matcherId: string;
  ok: boolean;
  sessionId?: string | undefined;
  prompt?: string | undefined;
  error?: string | undefined;
  skipped?: string | undefined;
}): AutomationHistoryEntry {
  const { matcherId, ok, ...texts } = run;
  const entry: AutomationHistoryEntry = { id: matcherId, ts: Date.now(), ok };
  for (const field of ['sessionId', 'prompt', 'error', 'skipped'] as const) {
    const text = texts[field];
    if (text) entry[field] = cutText(text, FIELD_MAX_LENGTH);
  }
  return entry;
}
