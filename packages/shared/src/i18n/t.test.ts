/*
 * Looks texts up through the single translation instance of the process, by typed key and by key
 * with a default text. Chosen languages and added texts stay in that instance from test to test,
 * so the first test has to run before a language is set.
 */
import { expect, test } from 'vitest';
import { setupI18n } from './setupI18n.ts';
import { t, tOr } from './t.ts';

test('speaks Chinese until a language is chosen, then that language at once', () => {
  const instance = setupI18n();
  expect(instance.resolvedLanguage).toBe('zh-Hans');
  expect(t('common.cancel')).toBe('取消');
  void instance.changeLanguage('en');
  expect(t('common.cancel')).toBe('Cancel');
  expect(setupI18n()).toBe(instance);
});

test('fills in numbers and values as they are', async () => {
  await setupI18n().changeLanguage('en');
  expect([t('chat.filesCount', { count: 1 }), t('chat.filesCount', { count: 5 })]).toEqual(['1 file', '5 files']);
  // This key has no text, so the default is used; the value goes in unescaped and its nested
  // reference stays unresolved.
  expect(tOr('status.blocked', 'Waits for {{who}}', { who: '<b>$t(common.ok)</b>' })).toBe(
    'Waits for <b>$t(common.ok)</b>',
  );
});

test('looks in Chinese, then in English, then at the default text', async () => {
  // German lacks all four keys, which leaves the answer to the fallback languages.
  const instance = setupI18n();
  instance.addResources('zh-Hans', 'translation', { 'a.chinese': '中', 'a.both': '中' });
  instance.addResources('en', 'translation', { 'a.english': 'English', 'a.both': 'English' });
  await instance.changeLanguage('de');
  const found = ['a.chinese', 'a.both', 'a.english', 'a.none'].map((key) => tOr(key, 'default'));
  expect(found).toEqual(['中', '中', 'English', 'default']);
});
