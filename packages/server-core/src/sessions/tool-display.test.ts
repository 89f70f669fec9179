/*
 * Checks resolveToolDisplayMeta from the tool's name and input to the name, icon, description and
 * category it answers. A table takes the kinds of tool one after another, and a second test
 * follows a large picture until it is a small icon. Both share one temporary folder, used as the
 * workspace and for icon files, and one set of test sessions that is filled once before the first
 * test.
 */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { getToolIconsDir } from '@orvik/shared/config/tool-icons';
import { type LoadedSkill, noSkills } from '@orvik/shared/ports/skills';
import type { LoadedSource } from '@orvik/shared/ports/sources';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { resolveToolDisplayMeta } from './tool-display.ts';

const folder = mkdtempSync(join(tmpdir(), 'icons-'));
const SVG = '<svg xmlns="http://www.w3.org/2000/svg"/>';
const SVG_URL = `data:image/svg+xml;base64,${Buffer.from(SVG).toString('base64')}`;
/**
 * The tests write no picture for the browser tool, so its rows check only that some SVG comes
 * back, not which one.
 */
const browserIcon = expect.stringMatching(/^data:image\/svg/);

const source = (slug: string, name: string, fields: Partial<LoadedSource> = {}): LoadedSource => ({
  config: { id: slug, slug, name, enabled: true, provider: slug, type: 'mcp', tagline: `All of ${name}`, icon: '🌦️' },
  guide: null,
  folderPath: folder,
  workspaceRootPath: folder,
  workspaceId: 'w',
  ...fields,
});
/**
 * Has no iconPath, and its icon is no emoji, so the skill row expects an answer without an icon.
 */
const skill: LoadedSkill = {
  slug: 'report-writer',
  metadata: { name: 'Report writer', description: 'Writes reports', icon: 'not-an-emoji' },
  content: '',
  path: folder,
  source: 'workspace',
};

let sessions: TestSessions;
beforeAll(async () => {
  sessions = await createTestSessions({ ports: { skills: { ...noSkills, loadAllSkills: () => [skill] } } });
  writeFileSync(join(folder, 'icon.svg'), SVG);
  mkdirSync(getToolIconsDir(), { recursive: true });
  writeFileSync(join(getToolIconsDir(), 'docker.svg'), SVG);
  // The command list ties a shell command to this entry: "sudo docker ps" is expected to be shown
  // as Docker, while "true" matches nothing and stays Terminal.
  const tools = [{ id: 'docker', displayName: 'Docker', icon: 'docker.svg', commands: ['docker'] }];
  writeFileSync(join(getToolIconsDir(), 'tool-icons.json'), JSON.stringify({ version: 1, tools }));
});
afterAll(() => sessions.dispose());

const describeTool = (toolName: string, input?: Record<string, unknown>, sources: LoadedSource[] = []) =>
  resolveToolDisplayMeta(sessions.core, toolName, input, folder, sources);

// The rows are compared with toEqual, which ignores keys whose value is undefined, so a row
// without iconDataUrl expects that no icon was found.
test.each([
  ['mcp__session__call_llm', {}, { displayName: 'LLM Query', category: 'native' }],
  ['mcp__session__browser_tool', {}, { displayName: 'Browser', category: 'native', iconDataUrl: browserIcon }],
  ['browser_tool', {}, { displayName: 'Browser Tool', category: 'native', iconDataUrl: browserIcon }],
  ['mcp__session__some_new_tool', {}, undefined],
  ['mcp__x', {}, undefined],
  [
    'mcp__github__create__issue',
    {},
    { displayName: 'GitHub', iconDataUrl: SVG_URL, description: 'All of GitHub', category: 'source' },
  ],
  [
    'mcp__api-bridge__api_weather',
    {},
    { displayName: 'Weather', iconDataUrl: '🌦️', description: 'All of Weather', category: 'source' },
  ],
  [
    'Skill',
    { skill: 'myplugin:report-writer' },
    { displayName: 'Report writer', description: 'Writes reports', category: 'skill' },
  ],
  ['Skill', { skill: 'unknown' }, undefined],
  ['Skill', undefined, undefined],
  ['Bash', { command: 'sudo docker ps' }, { displayName: 'Docker', iconDataUrl: SVG_URL, category: 'native' }],
  ['Bash', { command: 'true' }, { displayName: 'Terminal', category: 'native' }],
  ['TodoWrite', {}, { displayName: 'Update Todos', category: 'native' }],
  ['UnknownTool', {}, undefined],
])('%s with %j is shown as %j', async (toolName, input, meta) => {
  // Only the first source has an icon file; the second must fall back on the emoji of its config.
  const sources = [source('github', 'GitHub', { iconPath: join(folder, 'icon.svg') }), source('weather', 'Weather')];
  expect(await describeTool(toolName, input, sources)).toEqual(meta);
});

test('a large picture becomes a small icon', async () => {
  const iconPath = join(folder, 'photo.jpg');
  await sharp({ create: { width: 400, height: 200, channels: 3, background: 'red' } })
    .jpeg()
    .toFile(iconPath);
  const meta = await describeTool('mcp__photos__list', {}, [source('photos', 'Photos', { iconPath })]);
  const [type, data = ''] = meta?.iconDataUrl?.split(',') ?? [];
  expect(type).toBe('data:image/png;base64');
  // The longer side shrinks from 400 to 32, and the shorter one by the same factor of 12.5 from
  // 200 to 16.
  expect(await sharp(Buffer.from(data, 'base64')).metadata()).toMatchObject({ width: 32, height: 16 });
  // The small picture is also kept beside the original, byte for byte what the answer carries.
  expect(readFileSync(join(folder, 'photo.thumb.png')).toString('base64')).toBe(data);
});
