/*
 * Holds the guides in `resources/docs` to what the code accepts: the system prompt must list each
 * one, and each fenced example must parse as a diagram or pass the validator of its guide. The
 * examples are gathered while the module loads, because `test.each` needs its table before any
 * test runs.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { ensureConfigDir } from '@orvik/shared/config/storage';
import {
  validateLabelsContent,
  validatePermissionsContent,
  validateStatusesContent,
  validateThemeContent,
  validateThemeOverrideContent,
  validateToolIconsContent,
} from '@orvik/shared/config/validators';
import { getSystemPrompt } from '@orvik/shared/prompts/system';
import mermaid from 'mermaid';
import { expect, test } from 'vitest';

const GUIDES = join(import.meta.dirname, '../../resources/docs');

/**
 * Keyed by file name. A JSON example in a guide without an entry here yields `undefined` and fails
 * its test, so a new guide with examples needs a line.
 */
const validators: Record<string, typeof validateStatusesContent> = {
  'labels.md': validateLabelsContent,
  'permissions.md': validatePermissionsContent,
  'statuses.md': validateStatusesContent,
  'themes.md': (text) => ('name' in JSON.parse(text) ? validateThemeContent : validateThemeOverrideContent)(text),
  'tool-icons.md': validateToolIconsContent,
};

test('agents are told of every guide', async () => {
  ensureConfigDir();
  const prompt = await getSystemPrompt({});
  expect(readdirSync(GUIDES).filter((guide) => !prompt.includes(`| \`~/.orvik-agent/docs/${guide}\` |`))).toEqual([]);
});

const examples = readdirSync(GUIDES).flatMap((guide) => {
  // `m` ties the fences to line starts, `s` lets the text span lines, and the lazy group stops at
  // the first closing fence. A block without a language is not picked up.
  const blocks = readFileSync(join(GUIDES, guide), 'utf8').matchAll(/^```(\w+)\n(.*?)^```$/gms);
  return [...blocks].map(([, language = '', text = ''], index) => ({ guide, index: index + 1, language, text }));
});

test.each(examples)('example $index of $guide is right', async ({ guide, language, text }) => {
  if (language === 'mermaid') {
    await mermaid.parse(text);
    return;
  }
  expect(language).toBe('json');
  expect(validators[guide]?.(text)).toEqual({ valid: true, errors: [], warnings: [] });
});
