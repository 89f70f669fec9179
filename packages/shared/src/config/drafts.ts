import { join } from 'node:path';
import { z } from 'zod';
import { readJsonObject } from '../utils/files.ts';
import { CONFIG_DIR } from './paths.ts';
import { writeUserFile } from './user-files.ts';

const DRAFTS_FILE = join(CONFIG_DIR, 'drafts.json');

/** An attachment as it was read when the user added it, so that it need not be read again. */
const DraftAttachmentContentSchema = z.object({
  type: z.enum(['image', 'pdf', 'text', 'office', 'audio', 'unknown']),
  mimeType: z.string(),
  /** Bytes of the file. */
  size: z.number(),
  base64: z.string().optional(),
  text: z.string().optional(),
  thumbnailBase64: z.string().optional(),
});

const DraftAttachmentSchema = z
  .object({ path: z.string(), name: z.string(), content: DraftAttachmentContentSchema.optional() })
  .refine(({ path, content }) => content || isAbsoluteDraftPath(path));

const SessionDraftSchema = z.object({ text: z.string(), attachments: z.array(DraftAttachmentSchema).optional() });

/** A message that was not sent yet. */
export type SessionDraft = z.infer<typeof SessionDraftSchema>;
/** Without `content` the path must be absolute, for the file is read again. */
export type DraftAttachment = z.infer<typeof DraftAttachmentSchema>;

export function getSessionDraft(sessionId: string): SessionDraft | null {
  return getAllSessionDrafts()[sessionId] ?? null;
}

/** Drafts by session id. Invalid ones are left out, and gone after the next change. */
export function getAllSessionDrafts(): Record<string, SessionDraft> {
  const stored = readJsonObject(DRAFTS_FILE);
  const drafts = stored && 'drafts' in stored && stored.drafts;
  // A session may be called "__proto__".
  const valid: Record<string, SessionDraft> = Object.create(null);
  for (const [sessionId, draft] of Object.entries(drafts || {})) {
    if (isSessionDraft(draft)) valid[sessionId] = draft;
  }
  return valid;
}

/** Keeps the draft; one without text and attachments removes the session's entry. */
export function setSessionDraft(sessionId: string, { text, attachments = [] }: SessionDraft): void {
  const drafts = getAllSessionDrafts();
  if (!text && attachments.length === 0) delete drafts[sessionId];
  else if (attachments.length === 0) drafts[sessionId] = { text };
  else drafts[sessionId] = { text, attachments: attachments.map(normalizeAttachment) };
  saveDrafts(drafts);
}

export function deleteSessionDraft(sessionId: string): void {
  const drafts = getAllSessionDrafts();
  if (!drafts[sessionId]) return;
  delete drafts[sessionId];
  saveDrafts(drafts);
}

function saveDrafts(drafts: Record<string, SessionDraft>): void {
  writeUserFile(DRAFTS_FILE, { drafts, updatedAt: Date.now() });
}

function isSessionDraft(value: unknown): value is SessionDraft {
  return SessionDraftSchema.safeParse(value).success;
}

/** Drops unknown keys, and a content that is invalid. */
function normalizeAttachment({ path, name, content }: DraftAttachment): DraftAttachment {
  const { data } = DraftAttachmentContentSchema.safeParse(content);
  return data ? { path, name, content: data } : { path, name };
}

function isAbsoluteDraftPath(path: string): boolean {
  return /^(\/|[A-Za-z]:[\\/])/.test(path);
}
