/*
 * Pins down the rules applied to outside input before it reaches a log, a path or the system's URL
 * opener. Most cases are pairs of an input and its exact result, so a change to a pattern or a
 * message shows up here. The last test installs a recording opener, so nothing is really opened.
 */
import { expect, test } from 'vitest';
import { openUrl, setDesktopOpener } from './open-url.ts';
import { redactSensitiveHeadersInPlace, redactSensitiveValues, redactUrlForLog } from './redaction.ts';
import { assertSafeSlugSegment, generateUniqueSlug, isSafeSlugSegment, slugifyName } from './slug.ts';
import { classifyExternalUrl, formatBlockedUrlError } from './url-safety.ts';

// User, password and fragment go while the port stays, and a scheme of the application's own keeps
// its host.
test.each([
  ['https://me:pw@host:8080/api/items?a=1&b=2&a=3#top', 'https://host:8080/api/items?a=[REDACTED]&b=[REDACTED]'],
  ['https://host/x', 'https://host/x'],
  ['orvikagents://settings/ai?token=1', 'orvikagents://settings/ai?token=[REDACTED]'],
  ['no url', '[unparseable-url]'],
])('%s is logged as %s', (url, expected) => {
  expect(redactUrlForLog(url)).toBe(expected);
});

test('secrets are taken out of a copy at any depth', () => {
  // "monkey" contains "key" and is therefore masked. The object stands in the list twice without
  // enclosing itself, so both places must get a full copy.
  const shared = { monkey: 1, name: 'n' };
  const value: Record<string, unknown> = { apiKey: { a: 1 }, list: [shared, shared] };
  value.self = value;
  const copy = { monkey: '[REDACTED]', name: 'n' };
  expect(redactSensitiveValues(value)).toEqual({ apiKey: '[REDACTED]', list: [copy, copy], self: '[Circular]' });
  expect(shared.monkey).toBe(1);

  let deep: unknown = 'end';
  // Builds nine nested lists; the innermost has depth 8 and is replaced, which leaves eight around
  // the marker.
  for (let level = 0; level < 9; level++) deep = [deep];
  expect(redactSensitiveValues(deep)).toEqual([[[[[[[['[MaxDepth]']]]]]]]]);

  const headers = { Authorization: 'Bearer x', COOKIE: undefined, Accept: '*/*' };
  redactSensitiveHeadersInPlace(headers);
  expect(headers).toEqual({ Authorization: '[REDACTED]', COOKIE: undefined, Accept: '*/*' });
});

test('names become slugs that no sibling has', () => {
  expect(slugifyName('  Hello, World! ', 'page')).toBe('hello-world');
  expect(slugifyName('***', 'page')).toBe('page');
  expect(slugifyName('a'.repeat(60), 'page')).toHaveLength(50);
  // "report" and "report-2" are both taken, so counting goes on to 3.
  expect(generateUniqueSlug('Report', new Set(['report', 'report-2']), 'page')).toBe('report-3');
});

test('only what is one plain path segment on every system passes as a slug', () => {
  // A device name is refused with an extension too, as in "lpt1.log".
  const refused = ['..', '.', '', 'a/b', 'a\\b', 'a:b', 'end.', 'end ', 'nul\0', 'lpt1.log', 'CON', 5];
  expect(refused.filter(isSafeSlugSegment)).toEqual([]);
  // Near misses: device numbers run from 1 to 9, "con" must be the whole name or be followed by a
  // dot, and only a dot at the end is refused.
  expect(['my-source', 'com0', 'con-tools', '..data'].every(isSafeSlugSegment)).toBe(true);
  expect(() => assertSafeSlugSegment('a/b')).toThrow('Invalid source slug: "a/b"');
});

// Leading spaces and capitals must not hide a scheme. The last column is empty where the address
// is not blocked, as there is no refusal to word.
test.each([
  ['   ', 'dangerous', 'URL blocked. URL is empty or whitespace-only.'],
  [5, 'dangerous', 'URL blocked. URL is empty or whitespace-only.'],
  ['not a url', 'dangerous', 'URL blocked. URL is malformed and cannot be parsed.'],
  [' JavaScript:alert(1)', 'dangerous', 'URL blocked (javascript:). It would run script code.'],
  ['orvikagents://settings', 'internal-deeplink', ''],
  ['https://example.com', 'safe-external', ''],
  ['mailto:a@example.com', 'safe-external', ''],
])('%j is %s', (url, kind, refusal) => {
  const classification = classifyExternalUrl(url);
  expect([classification.kind, formatBlockedUrlError(classification)]).toEqual([kind, refusal]);
});

test('only web addresses are opened', async () => {
  const opened: string[] = [];
  // It resolves, so `openUrl` returns before it gets to the system's own opener.
  setDesktopOpener(async (url) => opened.push(url));
  await openUrl('https://example.com/a b');
  // The first two parse but have other schemes; the third does not parse at all. None may reach
  // the opener.
  for (const url of ['file:///bin/sh', 'calculator:', 'x; rm -rf /']) await expect(openUrl(url)).rejects.toThrow();
  // The encoded space shows that the opener receives the parsed address, not the raw text.
  expect(opened).toEqual(['https://example.com/a%20b']);
});
