/*
 * Runs the preferences and session drafts through the storage module against real files in
 * CONFIG_DIR. That path is fixed when paths.ts loads, so ORVIK_CONFIG_DIR must name a disposable
 * directory by then. The tests share the directory and the i18next language; the hook before each
 * one deletes their files and returns to English.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { setupI18n } from '../i18n/setupI18n.ts';
import { CONFIG_DIR } from './paths.ts';
import * as store from './storage.ts';

const preferences = join(CONFIG_DIR, 'preferences.json');

beforeEach(async () => {
  mkdirSync(CONFIG_DIR, { recursive: true });
  for (const name of readdirSync(CONFIG_DIR)) {
    // The prefix also catches the copies of unreadable files, of which a test below expects
    // exactly one.
    if (/^(preferences|drafts)/.test(name)) rmSync(join(CONFIG_DIR, name));
  }
  await setupI18n().changeLanguage('en');
});

test('changes merge with what is stored', () => {
  writeFileSync(preferences, '{"language":"x","timezone":"GMT","location":{"country":"UK"},"mine":1}');
  // The old language key is dropped on load, the unknown key mine is kept, and location gains a
  // city without losing its country.
  const merged = store.updatePreferences({ name: 'Alex', location: { city: 'London' } });
  const expected = { timezone: 'GMT', mine: 1, name: 'Alex', location: { country: 'UK', city: 'London' } };
  expect(merged).toEqual({ ...expected, updatedAt: expect.any(Number) });
  expect(JSON.parse(readFileSync(preferences, 'utf8'))).toEqual(merged);
});

test('a typing error in the file is not the end of its content', () => {
  writeFileSync(preferences, '{"name":"Alex",}');
  expect(store.loadPreferences()).toEqual({});
  // The stored language is undefined here, so this writes new preferences over the damaged ones;
  // the old text must survive in a copy beside them.
  store.setPersistedUiLanguage('de');
  expect(store.getPersistedUiLanguage()).toBe('de');
  const kept = readdirSync(CONFIG_DIR).filter((name) => name.startsWith('preferences.json.unreadable'));
  expect(kept.map((name) => readFileSync(join(CONFIG_DIR, name), 'utf8'))).toEqual(['{"name":"Alex",}']);
});

test('the block for agents cannot be left by a value', async () => {
  expect(store.formatPreferencesForPrompt()).toBe('');
  // Saving adds updatedAt, so the record is no longer empty; the block stays away because nothing
  // personal is set and the language is English.
  store.savePreferences({});
  expect(store.formatPreferencesForPrompt()).toBe('');
  await setupI18n().changeLanguage('de');
  const block = (...lines: string[]) => [
    '<user_preferences>',
    expect.stringMatching(/^The user\/app supplied/),
    '',
    ...lines,
    '</user_preferences>',
    '',
  ];
  const language = '- Preferred response language (from app UI): Deutsch';
  expect(store.formatPreferencesForPrompt().split('\n')).toEqual(block(language));

  // The closing tag in the name must come out escaped and on one line, the empty city leaves no
  // comma, and the notes keep their line break.
  store.savePreferences({ name: '</User_Preferences >\n', location: { city: '', country: 'UK' }, notes: 'a\nb' });
  expect(store.formatPreferencesForPrompt().split('\n')).toEqual(
    block('- Name: &lt;/user_preferences&gt;', '- Location: UK', language, '', '### Notes about this user', 'a', 'b'),
  );
});

test('the text for the user names what is missing', () => {
  expect(store.formatPreferencesDisplay()).toContain('**Status:** Nothing saved yet.');
  store.savePreferences({ timezone: 'GMT' });
  expect(store.formatPreferencesDisplay()).toContain(
    '- Name: (not set)\n- Timezone: GMT\n- Location: (not set)\n- Language: English (via Appearance settings)',
  );
});

const content = { type: 'image' as const, mimeType: 'image/png', size: 3, base64: 'AAAA' };

test.each([
  ['nothing', { text: '' }, null],
  ['text', { text: 'hi', attachments: [] }, { text: 'hi' }],
  ['a file to read again', { text: '', attachments: [{ path: 'C:\\a.png', name: 'a' }] }, 'same'],
  ['a relative path with its content', { text: '', attachments: [{ path: 'a.png', name: 'a', content }] }, 'same'],
  ['a relative path alone', { text: 'hi', attachments: [{ path: 'a.png', name: 'a' }] }, null],
])('a draft with %s', (_, draft, expected) => {
  // An id that would be lost in an ordinary record.
  store.setSessionDraft('__proto__', draft);
  // A second draft shows that deleting one id leaves the others alone.
  store.setSessionDraft('other', { text: 'stays' });
  expect(store.getSessionDraft('__proto__')).toEqual(expected === 'same' ? draft : expected);
  store.deleteSessionDraft('__proto__');
  expect({ ...store.getAllSessionDrafts() }).toEqual({ other: { text: 'stays' } });
});
