import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { ensureConfigDir } from '../config/config-dir.ts';
import { CONFIG_DIR } from '../config/paths.ts';
import { savePreferences } from '../config/preferences.ts';
import { setBundledAssetsRoot } from '../utils/paths.ts';
import { getMiniAgentSystemPrompt, getSystemPrompt } from './system.ts';

const GUIDES =
  'sources permissions skills automations pages themes statuses labels tool-icons mermaid data-tables html-preview pdf-preview image-preview markdown-preview browser-tools llm-tool decisions orvik-cli';

beforeAll(() => {
  const assets = mkdtempSync(join(tmpdir(), 'orvik-assets-'));
  mkdirSync(join(assets, 'resources/docs'), { recursive: true });
  // One guide is not written yet.
  const names = GUIDES.split(' ').filter((name) => name !== 'themes');
  for (const name of names) writeFileSync(join(assets, `resources/docs/${name}.md`), '');
  setBundledAssetsRoot(assets);
  ensureConfigDir();
});
afterEach(() => vi.unstubAllEnvs());

const setBrowserTool = (browserToolEnabled: boolean) =>
  writeFileSync(join(CONFIG_DIR, 'config.json'), JSON.stringify({ workspaces: [], browserToolEnabled }));
const headings = (prompt: string) => [...prompt.matchAll(/^## (.*)$/gm)].map((match) => match[1]);
const guideRows = (prompt: string) => [...prompt.matchAll(/^\| .* \| `(.*\.md)` \|/gm)].map((match) => match[1]);

test('each switch adds its own pieces and nothing else', async () => {
  vi.stubEnv('ORVIK_FEATURE_DEVELOPER_FEEDBACK', '0');
  setBrowserTool(false);
  const plain = await getSystemPrompt({ includeCoAuthor: false, hasSessionTools: true });
  expect(guideRows(plain)).toHaveLength(16);
  expect(guideRows(plain)).not.toContain(`${CONFIG_DIR}/docs/themes.md`);
  expect(plain).not.toMatch(/undefined|false|\[object|\n{4}/);

  const added = async (options: Parameters<typeof getSystemPrompt>[0]) => {
    const prompt = await getSystemPrompt({ includeCoAuthor: false, hasSessionTools: true, ...options });
    return [
      ...headings(prompt).filter((heading) => !headings(plain).includes(heading)),
      ...guideRows(prompt).slice(guideRows(plain).length),
    ];
  };
  const docs = '~/.orvik-agent/docs';
  expect(await added({ isDecideToolActive: true })).toEqual(['Decision Model (`decide`)', `${docs}/decisions.md`]);
  expect(await added({ includeCoAuthor: undefined })).toEqual(['Git Conventions']);
  setBrowserTool(true);
  expect(await added({})).toEqual(['Browser Tools']);
  setBrowserTool(false);
  vi.stubEnv('ORVIK_FEATURE_ORVIK_AGENTS_CLI', '1');
  expect(await added({})).toEqual(['Orvik Agent CLI', `${docs}/orvik-cli.md`]);
  vi.stubEnv('ORVIK_FEATURE_ORVIK_AGENTS_CLI', '0');
  vi.stubEnv('ORVIK_FEATURE_DEVELOPER_FEEDBACK', '1');
  expect(await added({})).toEqual(['Developer Feedback']);
});

test('the blocks follow the template in their order, and the same options give the same text', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvik-work-'));
  writeFileSync(join(folder, 'AGENTS.md'), '');
  const options = {
    workspaceRootPath: '/w/space',
    workingDirectory: folder,
    backendName: 'Some Backend',
    debugMode: { enabled: true, logFilePath: '/logs/main.log' } as const,
    project: { name: 'Shop', assetsPath: '/p/assets', assets: [], memoryPath: '/p/MEMORY.md' },
    preferences: '<user_preferences>\n- Name: Ada\n</user_preferences>\n',
  };
  const prompt = await getSystemPrompt(options);
  expect(prompt).toMatch(
    /^<orvik_agent_environment version="[^"]+" platform="[^"]+" arch="[^"]+" os_version="[^"]+" \/>\n/,
  );
  const order = ['\n<user_preferences>', '\n\n<project_context ', '\n\n## Debug Mode', '\n<project_context_files '];
  const places = order.map((start) => prompt.indexOf(start));
  expect(places).toEqual(places.toSorted((a, b) => a - b));
  expect(places[0]).toBeGreaterThan(0);
  expect(prompt.match(/Some Backend/g)).toHaveLength(2);
  expect(prompt).toContain('`/w/space/sources/{slug}/`');
  expect(await getSystemPrompt(options)).toBe(prompt);
});

test('pinned preferences win over the stored ones, also when they are empty', async () => {
  savePreferences({ name: 'Grace' });
  expect(await getSystemPrompt({})).toContain('- Name: Grace');
  expect(await getSystemPrompt({ preferences: '' })).not.toContain('<user_preferences>');
});

test('an application without guides and session tools speaks of neither', async () => {
  vi.resetModules();
  const assets = mkdtempSync(join(tmpdir(), 'orvik-assets-'));
  mkdirSync(join(assets, 'resources/docs'), { recursive: true });
  (await import('../utils/paths.ts')).setBundledAssetsRoot(assets);
  const bare = await import('./system.ts');
  const project = { name: 'Shop', assetsPath: '/p/assets', assets: [], memoryPath: '/p/MEMORY.md' };
  const texts = [await bare.getSystemPrompt({ project }), bare.getMiniAgentSystemPrompt({ workspaceRootPath: '/w' })];
  const tools = 'SubmitPlan call_llm browser_tool list_pages get_session_info config_validate project_memory_append';
  for (const word of [...tools.split(' '), 'markitdown', '_displayName', '.md`', 'sources/', '-preview', 'datatable']) {
    expect(texts.filter((text) => text.includes(word))).toEqual([]);
  }
});

test('the mini preset gives only the mini prompt', async () => {
  const mini = await getSystemPrompt({
    preset: 'mini',
    workspaceRootPath: '/w',
    workingDirectory: '/w',
    preferences: 'x',
  });
  expect(mini).toBe(getMiniAgentSystemPrompt({ workspaceRootPath: '/w' }));
  expect(headings(mini)).toEqual(['Your Role', 'Workspace', 'Guidelines', 'Available Tools']);
  expect(headings(getMiniAgentSystemPrompt({}))).not.toContain('Workspace');
});
