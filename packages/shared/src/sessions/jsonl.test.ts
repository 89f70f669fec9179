/*
 * Checks how a session is stored as lines of JSON, a header first and then one message per line,
 * and how it is read back. Some tests write a real file into a fresh folder under the home
 * directory, and the others call the text functions directly. The session's folder goes into the
 * file as a token, which reading resolves to wherever the file lies by then. Damage shows up as
 * null or as a skipped line, not as an exception.
 */
import { appendFileSync, mkdirSync, mkdtempSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import {
  createSessionHeader,
  emptyTokenUsage,
  expandSessionPath,
  makeSessionPathPortable,
  parseMessagesResilient,
  readSessionHeader,
  readSessionJsonl,
  storedToMessage,
  toPreview,
  writeSessionJsonl,
} from './jsonl.ts';
import type { StoredMessage, StoredSession } from './types.ts';

function folder(): string {
  return mkdtempSync(join(homedir(), 'jsonl-'));
}

/**
 * The given fields are spread last, so they override the defaults.
 */
function session(path: string, messages: StoredMessage[] = [], fields: Partial<StoredSession> = {}): StoredSession {
  const base = { id: 's1', workspaceRootPath: path, createdAt: 1, lastUsedAt: 1, tokenUsage: emptyTokenUsage() };
  return { ...base, messages, ...fields };
}

test('a session finds its own files again after its folder has moved', () => {
  const before = folder();
  const attachment = { id: 'a', type: 'image', name: 'a.png', mimeType: 'image/png', size: 1 } as const;
  const storedPath = join(before, 'attachments/a.png');
  const message: StoredMessage = {
    id: 'm1',
    type: 'user',
    content: `See ${storedPath}`,
    attachments: [{ ...attachment, storedPath }],
  };
  writeSessionJsonl(join(before, 'session.jsonl'), session(before, [message]));

  const text = readFileSync(join(before, 'session.jsonl'), 'utf8');
  expect(text).toContain('"storedPath":"{{SESSION_PATH}}/attachments/a.png"');
  // The message's text names the path as well; it is replaced too, because the whole line is
  // searched and not just certain fields.
  expect(text).not.toContain(before);

  // A quotation mark in the new path must not end the JSON text that the path stands in.
  const after = join(folder(), 'my "work"');
  // Only the parent of the new place exists so far, so the renaming takes the name itself.
  renameSync(before, after);
  const loaded = readSessionJsonl(join(after, 'session.jsonl'));
  expect(loaded?.messages[0]?.attachments?.[0]?.storedPath).toBe(join(after, 'attachments/a.png'));
});

test('Windows paths are found in both spellings and read back with slashes', () => {
  const windows = 'C:\\work\\s1';
  const line = JSON.stringify({ a: 'C:\\work\\s1\\plans\\p.md', b: 'C:/work/s1/data' });
  const portable = makeSessionPathPortable(line, windows);
  // Only the folder gives way to the token. What follows keeps its own separators, hence the
  // backslash after the first token.
  expect(JSON.parse(portable)).toEqual({ a: '{{SESSION_PATH}}\\plans\\p.md', b: '{{SESSION_PATH}}/data' });
  // The folder comes back with slashes, so "a" would now mix both kinds: C:/work/s1\plans\p.md.
  expect(JSON.parse(expandSessionPath(portable, windows)).b).toBe('C:/work/s1/data');
});

test("a folder whose name only begins like the session's is another one", () => {
  // The first three name the folder itself or something in it; a full stop that ends a sentence is
  // not part of a name. In the last three the name goes on, with a hyphen, a digit, or a dot and a
  // letter, so they stay as they are.
  const texts = ['/w/s1', '/w/s1/a', 'In /w/s1.', '/w/s1-2/a', '/w/s10', '/w/s1.bak/a'];
  const portable = JSON.parse(makeSessionPathPortable(JSON.stringify(texts), '/w/s1'));
  const token = '{{SESSION_PATH}}';
  expect(portable).toEqual([token, `${token}/a`, `In ${token}.`, ...texts.slice(3)]);
});

test('a header of any length can be read', () => {
  const path = folder();
  const file = join(path, 'session.jsonl');
  // Two bytes each, at an odd offset: a character lies across the border of what is read at once.
  const transferredSessionSummary = `x${'é'.repeat(20_000)}`;
  // The summary alone takes 40,001 bytes, so the first line spans several reads of 8192 bytes.
  // They have to be joined before they are decoded, or a split character would be lost.
  writeSessionJsonl(file, session(path, [], { transferredSessionSummary }));
  expect(readSessionHeader(file)?.transferredSessionSummary).toBe(transferredSessionSummary);
});

test('damage costs only the damaged line', () => {
  const path = folder();
  const file = join(path, 'session.jsonl');
  writeSessionJsonl(file, session(path, [{ id: 'm1', type: 'user', content: 'one' }]));
  // The file already ends with a line feed, so the one in front makes an empty line, which reading
  // drops. The last message breaks off in the middle and is skipped.
  appendFileSync(file, '\n{"id":"m2","type":"assistant","content":"two"}\n{"id":"m3","type":"assis');
  expect(readSessionJsonl(file)?.messages.map((message) => message.id)).toEqual(['m1', 'm2']);
  // Now the damage hits the header, without which there is no session at all.
  writeFileSync(file, '{"id":');
  expect([readSessionJsonl(file), readSessionHeader(file)]).toEqual([null, null]);
});

test.each([
  ['{"type":"user"}', ''],
  ['{"type":"user","content":null}', ''],
  ['{"type":"user","content":[{"text":"Hi"}]}', '[{"text":"Hi"}]'],
])('the message %s has a text', (line, content) => {
  // Parsing accepts any JSON object as a message, so content may be missing or of another type
  // until storedToMessage turns it into text.
  const [message] = parseMessagesResilient([line]);
  expect(message && storedToMessage(message).content).toBe(content);
});

test('old headers are read in their present form', () => {
  const path = folder();
  const file = join(path, 'session.jsonl');
  mkdirSync(path, { recursive: true });
  const header = {
    id: 's1',
    workspaceRootPath: '~/w',
    todoState: 'done',
    permissionMode: 'execute',
    previousPermissionMode: 7,
  };
  // The byte order mark in front is something that JSON.parse alone would refuse.
  writeFileSync(file, `\uFEFF${JSON.stringify(header)}\n`);
  const loaded = readSessionJsonl(file);
  expect(loaded).toMatchObject({
    workspaceRootPath: join(homedir(), 'w'),
    sessionStatus: 'done',
    permissionMode: 'allow-all',
    messages: [],
  });
  expect(loaded).not.toHaveProperty('previousPermissionMode');
});

test('the header sums up the transcript', () => {
  const messages: StoredMessage[] = [
    { id: 'm1', type: 'user', content: 'Do it' },
    { id: 'm2', type: 'assistant', content: 'Done' },
    { id: 'm3', type: 'assistant', content: 'Looking', isIntermediate: true },
    { id: 'm4', type: 'info', content: 'Interrupted' },
  ];
  const header = createSessionHeader(session('/w', messages));
  expect(header).toMatchObject({ messageCount: 4, preview: 'Do it', lastFinalMessageId: 'm2' });
  // The last message is of type "info", which is not among the roles a header may name.
  expect(header.lastMessageRole).toBeUndefined();
  // Without it, m3 comes last. Being intermediate keeps m3 from being the final message, but not
  // from giving its role.
  expect(createSessionHeader(session('/w', messages.slice(0, 3))).lastMessageRole).toBe('assistant');
});

test.each([
  ['[file:src/a b.ts] [skill:docs:write] fix\n the  <b>bug</b>', 'fix the bug'],
  ['[file:a.ts][skill:x]', undefined],
  ['word '.repeat(80), 'word '.repeat(30)],
])('preview of %j', (content, preview) => {
  // Content made of mentions alone leaves no words and gives undefined. The long one has 400
  // characters and is cut to 150, which is "word " 30 times.
  expect(toPreview(content)).toBe(preview);
});
