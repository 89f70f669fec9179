/*
 * Runs the settings getters and setters against real files in CONFIG_DIR. A test writes
 * `config.json` or `config-defaults.json`, calls the store and compares the result. Since getters
 * go back to the disk, a file written halfway through a test counts from the next call on.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { CONFIG_DIR } from './paths.ts';
import * as store from './storage.ts';

const write = (name: string, content: object) => writeFileSync(join(CONFIG_DIR, name), JSON.stringify(content));

// Deletes the whole folder, so CONFIG_DIR must point to one that holds nothing of value. A test
// then starts with neither file in place.
beforeEach(() => {
  rmSync(CONFIG_DIR, { recursive: true, force: true });
  mkdirSync(CONFIG_DIR, { recursive: true });
});

test('only a missing setting takes the default', () => {
  expect(() => store.getNotificationsEnabled()).toThrow('config-defaults.json not found at');
  write('config-defaults.json', {
    defaults: { notificationsEnabled: false, richToolDescriptions: false },
    workspaceDefaults: {},
  });
  expect(store.getNotificationsEnabled()).toBe(false);
  // This getter has its own default, so the false in `config-defaults.json` doesn't reach it.
  expect(store.getRichToolDescriptions()).toBe(true);
  expect(store.getDefaultThinkingLevel()).toBe('medium');
  write('config.json', {
    workspaces: [],
    notificationsEnabled: null,
    defaultThinkingLevel: 'high',
    enable1MContext: 'yes',
    rtkExcludeCommands: [' git ', '', 5],
  });
  // Null is stored here, so the false of the defaults is not used.
  expect(store.getNotificationsEnabled()).toBeNull();
  expect(store.getDefaultThinkingLevel()).toBe('high');
  // 'yes' is truthy, but the getter accepts nothing except a real true.
  expect(store.getEnable1MContext()).toBe(false);
  expect(store.getRtkExcludeCommands()).toEqual(['git']);
});

test('without a configuration nothing is written', () => {
  store.setSpellCheck(true);
  expect(store.setDefaultThinkingLevel('low')).toBe(false);
  // This setter has to return the merged settings, so without a file it throws where the others do
  // nothing.
  expect(() => store.setDecisionLayerSettings({ enabled: true })).toThrow('config.json is not initialized');
  expect(store.loadStoredConfig()).toBeNull();
});

// In the first case 'Explore' and 'safe' are the same mode, 'execute' is 'allow-all' and 7 is
// dropped, so four entries become two. In the second, a list with the single mode 'safe' gives way
// to all three.
test.each([
  [
    { permissionMode: 'Execute', cyclablePermissionModes: ['Explore', 'execute', 'safe', 7] },
    'allow-all',
    ['safe', 'allow-all'],
  ],
  [{ permissionMode: 'nonsense', cyclablePermissionModes: ['safe'] }, 'ask', ['safe', 'ask', 'allow-all']],
  [{}, 'ask', ['safe', 'ask', 'allow-all']],
])(
  'permission modes of the defaults are put in order: %j',
  (workspaceDefaults, permissionMode, cyclablePermissionModes) => {
    write('config-defaults.json', { defaults: {}, workspaceDefaults });
    expect(store.loadConfigDefaults().workspaceDefaults).toEqual({ permissionMode, cyclablePermissionModes });
  },
);

test('the defaults that ship are in place after the first save', () => {
  // The folder was just emptied, so the defaults read below can come only from what this save put
  // there.
  store.saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  expect(store.loadConfigDefaults().workspaceDefaults.cyclablePermissionModes).toEqual(['safe', 'allow-all']);
  expect(store.getColorTheme()).toBe('quenlow');
});

test.each([
  [{ enabled: false, httpProxy: ' ', noProxy: '' }, undefined, {}],
  [{ enabled: false, httpProxy: ' http://p ' }, { enabled: false, httpProxy: 'http://p' }, {}],
  [
    { enabled: true, httpsProxy: 'http://p' },
    { enabled: true, httpsProxy: 'http://p' },
    { HTTPS_PROXY: 'http://p', https_proxy: 'http://p' },
  ],
])('proxy settings %j', (settings, stored, variables) => {
  // The old address must be gone in all three cases: new settings replace the stored ones and are
  // not merged with them.
  write('config.json', { workspaces: [], networkProxy: { enabled: true, httpProxy: 'http://old' } });
  store.setNetworkProxySettings(settings);
  expect(store.getNetworkProxySettings()).toEqual(stored);
  expect(store.getProxyEnvVars()).toEqual(variables);
});

test('another decision provider forgets the address and model of the last one', () => {
  write('config.json', {
    workspaces: [],
    decisionLayer: { provider: 'custom', baseUrl: 'http://x', model: 'm', features: { decideTool: false } },
  });
  const settings = store.setDecisionLayerSettings({
    provider: 'doru',
    deadlineMs: 1,
    model: ' n ',
    features: { suggestions: true },
  });
  // `decideTool` comes from the file, `suggestions` from the patch, and `taskVerdicts` is filled
  // in on reading. The deadline of 1 is raised to 250.
  expect(settings).toMatchObject({
    enabled: false,
    provider: 'doru',
    deadlineMs: 250,
    model: 'n',
    features: { decideTool: false, suggestions: true, taskVerdicts: true },
  });
  expect(settings).not.toHaveProperty('baseUrl');
  // The filled-in `taskVerdicts` is not written, so the file still tells what was set from what
  // was assumed.
  expect(store.loadStoredConfig()?.decisionLayer?.features).toEqual({ decideTool: false, suggestions: true });
});
