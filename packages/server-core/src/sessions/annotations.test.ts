/*
 * Checks the annotation functions against a scripted session with a single message, m1. The tests
 * look at three traces of a call: the message's stored annotations, the last log line and the
 * events sent to windows. Refusals don't throw, so a test must find them in the log.
 */
import { loadSession } from '@orvik/shared/sessions/storage';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  addMessageAnnotation,
  removeMessageAnnotation,
  updateMessageAnnotation,
  updateMessageContent,
} from './annotations.ts';
import type { ManagedSession } from './managed-session.ts';

let sessions: TestSessions;
let session: ManagedSession;

// A new set of sessions for each test, so event lists and logs start afresh.
beforeEach(async () => {
  sessions = await createTestSessions();
  session = sessions.addSession({ messages: [{ id: 'm1', role: 'assistant', content: 'Text', timestamp: 1 }] });
});

afterEach(() => sessions.dispose());

/**
 * The foreign session id and schema version 3 are there to be replaced: the first test expects the
 * session's own id and version 1.
 */
const annotation = (id: string, fields: object = {}, messageId = 'm1') => ({
  id,
  schemaVersion: 3,
  target: { source: { sessionId: 'elsewhere', messageId }, selectors: [{ start: 0 }] },
  ...fields,
});
const add = (value: unknown) => addMessageAnnotation(sessions.core, session.id, 'm1', value);
const stored = () => session.messages[0]?.annotations ?? [];
/** An annotation whose stored JSON has the given number of bytes. */
const sized = (id: string, bytes: number) => {
  // Adds the annotation with an empty note to measure what is stored around it, then removes it.
  // If that takes 150 bytes and 32,769 are wanted, the note is one "é" of two bytes and 32,617
  // times "x". A limit that counted characters would come out one short and fail the test.
  add(annotation(id, { note: '' }));
  const empty = Buffer.byteLength(JSON.stringify(stored().at(-1)));
  removeMessageAnnotation(sessions.core, session.id, 'm1', id);
  return annotation(id, { note: `é${'x'.repeat(bytes - empty - 2)}` });
};

test('annotations are kept on their message, bound to it and told to windows', () => {
  add(annotation('a1', { body: 'note' }));
  const target = { source: { sessionId: session.id, messageId: 'm1' }, selectors: [{ start: 0 }] };
  expect(stored()).toEqual([{ id: 'a1', schemaVersion: 1, body: 'note', target }]);

  // The patch tries to change id, version and session too; of these fields only the body may get
  // through.
  const patch = { id: 'other', schemaVersion: 9, body: 'changed', target: { source: { sessionId: 'x' } } };
  updateMessageAnnotation(sessions.core, session.id, 'm1', 'a1', patch);
  expect(stored()).toEqual([{ id: 'a1', schemaVersion: 1, body: 'changed', target, updatedAt: expect.any(Number) }]);

  removeMessageAnnotation(sessions.core, session.id, 'm1', 'a1');
  expect(stored()).toEqual([]);
  // One event for each of the three changes.
  expect(sessions.events.map(({ type }) => type)).toEqual(Array(3).fill('message_annotations_updated'));
});

test('what is not a sound annotation of the message is refused with a reason', () => {
  add(annotation('a1'));
  // The first three fail the schema; the next two pass it and fail on the message id. The last is
  // one byte over the limit.
  const refusals: [unknown, string][] = [
    [annotation(''), 'invalid annotation payload for message m1'],
    [annotation('b', { target: undefined }), 'invalid annotation payload for message m1'],
    [annotation('b', { target: { source: { messageId: 'm1' }, selectors: [] } }), 'invalid annotation payload'],
    [annotation('b', {}, 'm2'), 'target source.messageId mismatch (m2 !== m1)'],
    [annotation('b', { target: { selectors: [1] } }), 'target source.messageId mismatch (undefined !== m1)'],
    [annotation('a1'), 'duplicate annotation id a1 on message m1'],
    [sized('b', 32_769), 'payload too large (32769 bytes > 32768) on message m1'],
  ];
  for (const [value, reason] of refusals) {
    add(value);
    expect(sessions.logs.at(-1)).toContain(`warn: Cannot add annotation: ${reason}`);
  }
  // Just a1: the refused ones left nothing behind.
  expect(stored()).toHaveLength(1);
  updateMessageAnnotation(sessions.core, session.id, 'm1', 'a1', { target: { selectors: [] } });
  expect(sessions.logs.at(-1)).toContain('empty selectors patch for annotation a1 on message m1');

  // Exactly at the limit, so accepted. With a1 and b stored, n2 to n199 fill the message up to
  // 200, and n200 is refused.
  add(sized('b', 32_768));
  for (let n = 2; n <= 200; n++) add(annotation(`n${n}`));
  expect(stored()).toHaveLength(200);
  expect(sessions.logs.at(-1)).toContain('per-message limit reached (200) on message m1');
});

test('an edited text is saved and told to nobody', async () => {
  updateMessageContent(sessions.core, session.id, 'm1', 'Edited');
  // Waits for the write, since the next line reads the session from disk.
  await sessions.core.flushSession(session.id);
  expect(loadSession(sessions.workspace.rootPath, session.id)?.messages[0]?.content).toBe('Edited');
  updateMessageContent(sessions.core, session.id, 'm2', 'Edited');
  expect(sessions.logs.at(-1)).toBe(`warn: Cannot update message: message m2 not found in session ${session.id}`);
  expect(sessions.events).toEqual([]);
});
