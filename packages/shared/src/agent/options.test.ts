import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { appSettings } from '../config/app-settings.ts';
import { getDefaultOptions, resetClaudeConfigCheck } from './options.ts';

const config = join(homedir(), '.claude.json');
const backup = `${config}.backup`;

beforeEach(resetClaudeConfigCheck);

afterEach(() => {
  vi.unstubAllEnvs();
  for (const name of readdirSync(homedir())) if (name.startsWith('.claude.json')) rmSync(join(homedir(), name));
});

test.each([
  ['missing', undefined, undefined, '{}'],
  ['missing beside a backup', undefined, '{"projects":1}', '{"projects":1}'],
  ['sound', '{"a": 1}', '{"old":1}', '{"a": 1}'],
  ['with a byte-order mark', '\uFEFF{"a": 1}', undefined, '{"a": 1}'],
  ['blank', '\uFEFF \n', undefined, '{}'],
  ['half written', '{"projects":', '{"projects":1}', '{"projects":1}'],
  ['damaged without a usable backup', '{"projects":', 'x', '{}'],
])('the configuration of the agent program: %s', (_name, text, copy, expected) => {
  if (text !== undefined) writeFileSync(config, text);
  if (copy !== undefined) writeFileSync(backup, copy);
  getDefaultOptions();
  expect(readFileSync(config, 'utf8')).toBe(expected);
  const aside = readdirSync(homedir()).filter((name) => name.includes('.unreadable-'));
  expect(aside.map((name) => readFileSync(join(homedir(), name), 'utf8'))).toEqual(
    text?.startsWith('{"p') ? [text] : [],
  );
});

test('copies are removed only beside a sound file, and it is checked once', () => {
  writeFileSync(config, '{}');
  writeFileSync(backup, '{}');
  getDefaultOptions();
  expect(existsSync(backup)).toBe(false);
  writeFileSync(config, 'x');
  getDefaultOptions();
  expect(readFileSync(config, 'utf8')).toBe('x');
});

test('the subprocess gets its switches and none of the secrets of this process', () => {
  vi.stubEnv('ORVIK_SERVER_TOKEN', 'secret');
  vi.stubEnv('QUENLOW_PRODUCTION_HOME', '/home/real');
  vi.stubEnv('CLAUDE_CODE_ENABLE_TODO_TOOLS', '0');
  const { env, pathToClaudeCodeExecutable } = getDefaultOptions({
    ANTHROPIC_BASE_URL: appSettings.compatibleEndpoints.deepseek,
    CLAUDE_CODE_USE_BEDROCK: '1',
    ORVIK_DEBUG: '1',
    MINE: 'yes',
  });
  expect(env).toMatchObject({
    MINE: 'yes',
    ORVIK_DEBUG: '0',
    CLAUDE_CODE_ENABLE_TODO_TOOLS: '0',
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
  });
  for (const name of ['ORVIK_SERVER_TOKEN', 'QUENLOW_PRODUCTION_HOME', 'CLAUDE_CODE_USE_BEDROCK']) {
    expect(env).not.toHaveProperty(name);
  }
  expect(existsSync(pathToClaudeCodeExecutable ?? '')).toBe(true);
});
