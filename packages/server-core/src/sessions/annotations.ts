/*
 * Edits message texts and keeps the annotations that windows attach to messages. A change first
 * looks up the session and message, then builds the new value, and for annotations ends in one
 * place that stores the list, saves the session and tells the windows. Input from a window is
 * untyped, so it passes a schema, and the fields that bind an annotation to its message are set
 * here whatever the input says. Problems are logged as warnings and leave the message as it was;
 * callers get no result.
 */
import type { Annotation, Message } from '@orvik/shared/protocol/messages';
import { z } from 'zod';
import { MAX_ANNOTATION_JSON_BYTES, MAX_ANNOTATIONS_PER_MESSAGE } from './constants.ts';
import type { SessionCore } from './core.ts';
import type { ManagedSession } from './managed-session.ts';

/** What must be right in an annotation from a window; every other field is kept as it came. */
const annotationSchema = z.looseObject({
  id: z.string().min(1),
  target: z.looseObject({
    source: z.looseObject({ messageId: z.unknown().optional() }).optional(),
    selectors: z.array(z.unknown()).min(1),
  }),
});

/**
 * Looser than the schema above: target may be missing, and an empty selectors list passes so that
 * patchAnnotation can refuse it with a reason of its own.
 */
const patchSchema = z.looseObject({
  target: z
    .looseObject({
      source: z.looseObject({ messageId: z.unknown().optional() }).optional(),
      selectors: z.array(z.unknown()).optional(),
    })
    .optional(),
});

/** Puts an edited text in a message's place. Windows are not told: the one that edited it shows it. */
export function updateMessageContent(core: SessionCore, sessionId: string, messageId: string, content: string): void {
  const found = findMessage(core, 'update message', sessionId, messageId);
  if (!found) return;
  found.message.content = content;
  core.persistSession(found.session);
  core.log.info(`Updated message ${messageId} content in session ${sessionId}`);
}

export function addMessageAnnotation(
  core: SessionCore,
  sessionId: string,
  messageId: string,
  annotation: unknown,
): void {
  const found = findMessage(core, 'add annotation', sessionId, messageId);
  if (!found) return;
  // A string is the reason for a refusal, an object the finished annotation.
  const added = buildAnnotation(found, annotation);
  if (typeof added === 'string') core.log.warn(`Cannot add annotation: ${added}`);
  else setAnnotations(core, found, [...(found.message.annotations ?? []), added]);
}

/** Replaces the fields that the patch names; the annotation stays the same one on the same message. */
export function updateMessageAnnotation(
  core: SessionCore,
  sessionId: string,
  messageId: string,
  annotationId: string,
  patch: unknown,
): void {
  const found = findMessage(core, 'update annotation', sessionId, messageId);
  if (!found) return;
  const annotations = found.message.annotations ?? [];
  const index = annotations.findIndex((annotation) => annotation.id === annotationId);
  // For an unknown id the index is -1 and this is undefined, which leads to the "not found" text.
  // The with() below must not run with -1: it counts from the end and would replace the last
  // annotation.
  const current = annotations[index];
  const updated = current
    ? patchAnnotation(found, current, patch)
    : `annotation ${annotationId} not found on message ${messageId}`;
  if (typeof updated === 'string') core.log.warn(`Cannot update annotation: ${updated}`);
  else setAnnotations(core, found, annotations.with(index, updated));
}

export function removeMessageAnnotation(
  core: SessionCore,
  sessionId: string,
  messageId: string,
  annotationId: string,
): void {
  const found = findMessage(core, 'remove annotation', sessionId, messageId);
  if (!found) return;
  const annotations = found.message.annotations ?? [];
  const rest = annotations.filter((annotation) => annotation.id !== annotationId);
  // The lengths differ only if something was removed; otherwise nothing is saved or sent.
  if (rest.length < annotations.length) setAnnotations(core, found, rest);
  else core.log.warn(`Cannot remove annotation: annotation ${annotationId} not found on message ${messageId}`);
}

/**
 * The message is the very object in the session's transcript, so a change to it changes the
 * transcript.
 */
interface FoundMessage {
  session: ManagedSession;
  message: Message;
}

/** The annotation as it is kept, or why it is refused. */
function buildAnnotation({ session, message }: FoundMessage, annotation: unknown): Annotation | string {
  const messageId = message.id;
  const parsed = annotationSchema.safeParse(annotation);
  if (!parsed.success) return `invalid annotation payload for message ${messageId}`;
  const { id, target } = parsed.data;
  // A missing message id is refused like a wrong one. The session id is not compared but replaced
  // below.
  if (target.source?.messageId !== messageId) {
    return `target source.messageId mismatch (${target.source?.messageId} !== ${messageId})`;
  }
  // The fixed fields come after the spreads, so they win over what the window sent.
  const added: Annotation = {
    ...parsed.data,
    schemaVersion: 1,
    target: { ...target, source: { ...target.source, sessionId: session.id, messageId } },
  };
  // Measured on the annotation as it will be stored, including the fields set above. A size equal
  // to the limit is accepted.
  const bytes = jsonBytes(added);
  if (bytes > MAX_ANNOTATION_JSON_BYTES) {
    return `payload too large (${bytes} bytes > ${MAX_ANNOTATION_JSON_BYTES}) on message ${messageId}`;
  }
  const others = message.annotations ?? [];
  // Comes before the count, so a repeated id on a full message is reported as a duplicate.
  if (others.some((other) => other.id === id)) return `duplicate annotation id ${id} on message ${messageId}`;
  if (others.length >= MAX_ANNOTATIONS_PER_MESSAGE) {
    return `per-message limit reached (${MAX_ANNOTATIONS_PER_MESSAGE}) on message ${messageId}`;
  }
  return added;
}

function patchAnnotation({ session, message }: FoundMessage, current: Annotation, patch: unknown): Annotation | string {
  const messageId = message.id;
  const parsed = patchSchema.safeParse(patch);
  if (!parsed.success) return `invalid patch for annotation ${current.id} on message ${messageId}`;
  const { target } = parsed.data;
  const sourceMessageId = target?.source?.messageId;
  // A patch may leave the message id out, but it can't move the annotation to another message.
  if (sourceMessageId !== undefined && sourceMessageId !== messageId) {
    return `target source.messageId mismatch in patch (${sourceMessageId} !== ${messageId})`;
  }
  // Without selectors the patch keeps the current ones. An empty list would leave an annotation
  // that points at nothing, which adding refuses too.
  if (target?.selectors?.length === 0) {
    return `empty selectors patch for annotation ${current.id} on message ${messageId}`;
  }
  // Fields of the patch replace those of the same name, and the identity is put back after them:
  // a1 with body "note", patched with id "other" and body "changed", stays a1 and gets the new
  // body. In target and its source, fields that the patch omits survive.
  const updated: Annotation = {
    ...current,
    ...parsed.data,
    id: current.id,
    schemaVersion: current.schemaVersion,
    target: {
      ...current.target,
      ...target,
      selectors: target?.selectors ?? current.target.selectors,
      source: { ...current.target.source, ...target?.source, sessionId: session.id, messageId },
    },
    updatedAt: Date.now(),
  };
  // The merged result counts, not the patch, so a short patch can be refused on a large
  // annotation. The stored one then stays unchanged.
  const bytes = jsonBytes(updated);
  if (bytes <= MAX_ANNOTATION_JSON_BYTES) return updated;
  const size = `${bytes} bytes > ${MAX_ANNOTATION_JSON_BYTES}`;
  return `payload too large (${size}) for annotation ${current.id} on message ${messageId}`;
}

/**
 * The action completes the warning, as in "Cannot add annotation: session s1 not found". After
 * undefined, callers have nothing left to log.
 */
function findMessage(
  core: SessionCore,
  action: string,
  sessionId: string,
  messageId: string,
): FoundMessage | undefined {
  const session = core.sessions.get(sessionId);
  const message = session?.messages.find((candidate) => candidate.id === messageId);
  if (session && message) return { session, message };
  const missing = session ? `message ${messageId} not found in session ${sessionId}` : `session ${sessionId} not found`;
  core.log.warn(`Cannot ${action}: ${missing}`);
  return undefined;
}

function setAnnotations(core: SessionCore, { session, message }: FoundMessage, annotations: Annotation[]): void {
  // Callers pass a new array and leave the old one untouched. The event carries the full list, so
  // a window can replace its own without merging.
  message.annotations = annotations;
  core.persistSession(session);
  core.sendEvent(
    { type: 'message_annotations_updated', sessionId: session.id, messageId: message.id, annotations },
    session.workspace.id,
  );
}

function jsonBytes(annotation: Annotation): number {
  // UTF-8 bytes and not characters: "é" counts as two.
  return Buffer.byteLength(JSON.stringify(annotation));
}
