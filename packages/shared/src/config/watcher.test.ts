/*
 * Runs a real watcher on a temporary workspace folder and on the shared configuration folder, then
 * checks which listeners get called. The listeners sit behind a recording proxy, so a test
 * compares whole sequences of calls in `calls`, which is emptied before each test and sometimes
 * between steps. Reports come from the system's watch and after a delay, so expectations are
 * polled with `vi.waitFor`. The last test calls `notifyFileChange` under fake timers instead.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createAbsentPorts } from '../ports/ports.ts';
import { CONFIG_DIR } from './paths.ts';
import { ensurePresetThemes, getAppThemesDir, saveConfig } from './storage.ts';
import { type ConfigWatcher, createConfigWatcher } from './watcher.ts';
import type { ConfigWatcherCallbacks } from './watcher-types.ts';

const emptyConfig = { workspaces: [], activeWorkspaceId: null, activeSessionId: null };

let workspace: string;
let watcher: ConfigWatcher | undefined;
let calls: [name: string, ...args: unknown[]][];

/**
 * Strings are written as they are, which lets a test write broken JSON such as a lone brace; other
 * values are serialized.
 */
const put = (path: string, content: unknown) => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content));
};
/**
 * One argument list per call, in order. A listener that gets a list of one connection therefore
 * shows up as `[[[connection]]]`: calls, arguments, connections.
 */
const named = (name: string) => calls.filter(([called]) => called === name).map(([, ...args]) => args);

/** Records every call; the listeners given here run as well. */
function start(listeners: ConfigWatcherCallbacks = {}, ports = createAbsentPorts()): void {
  // The trap answers every name with a function, so the watcher's optional calls also reach
  // listeners that the test did not give.
  const callbacks: ConfigWatcherCallbacks = new Proxy(listeners, {
    get:
      (target, name: keyof ConfigWatcherCallbacks) =>
      (...args: unknown[]) => {
        // Recorded before the listener runs, so a call whose listener throws is still counted.
        calls.push([name, ...args]);
        // The result is passed on because the watcher has to see a rejected promise to report it.
        return Reflect.apply(target[name] ?? (() => {}), undefined, args);
      },
  });
  watcher = createConfigWatcher(workspace, callbacks, ports);
}

beforeEach(() => {
  // The path holds a slash, so the watcher takes it as a path and uses its last segment as the
  // workspace id.
  workspace = mkdtempSync(join(tmpdir(), 'orvik-watcher-'));
  calls = [];
  // Tests leave damaged or changed configurations behind; this resets the baseline that the next
  // watcher reads at its start.
  saveConfig(emptyConfig);
});

afterEach(() => {
  // Stopped before the folder goes, so that the removal is not handled as a change. Stopping twice
  // does no harm.
  watcher?.stop();
  rmSync(workspace, { recursive: true, force: true });
});

test('a session file that another process replaces is reported every time, a burst once', async () => {
  const file = join(workspace, 'sessions/s1/session.jsonl');
  const header = (name: string) => `${JSON.stringify({ id: 's1', name })}\n`;
  put(file, header('old'));
  start();
  const isReported = (...names: string[]) =>
    vi.waitFor(() =>
      expect(named('onSessionMetadataChange')).toEqual(names.map((name) => ['s1', expect.objectContaining({ name })])),
    );
  // Each round expects the full list so far, so both a missed and a doubled report fail. Repeating
  // matters: a watch bound to the first file would miss the later replacements.
  for (const names of [['a'], ['a', 'b'], ['a', 'b', 'c']]) {
    put(join(workspace, 'next'), header(names.at(-1) ?? ''));
    execFileSync('mv', [join(workspace, 'next'), file]);
    await isReported(...names);
  }
  // Each write restarts the timer of the same key, so the file is read once, when it already holds
  // 'd'; 'x' and 'y' are not reported.
  for (const name of ['x', 'y', 'd']) writeFileSync(file, header(name));
  await isReported('a', 'b', 'c', 'd');
});

test('files in folders that come with them are seen, also when the folder comes again', async () => {
  const config = { id: 's', name: 'S', slug: 's', enabled: true, provider: 'p', type: 'local', local: { path: '/x' } };
  const ports = createAbsentPorts();
  // Stands in for the sources subsystem, so that a folder with a valid configuration loads as a
  // source.
  ports.sources.loadSource = (root, slug) => ({
    config: { ...config, slug, type: 'local' },
    guide: null,
    folderPath: slug,
    workspaceRootPath: root,
    workspaceId: basename(root),
  });
  start({}, ports);
  const expected = [
    ['s', expect.anything()],
    ['s', expect.anything()],
  ];
  // One shell command makes the folder and the file, so the file may exist before the new folder
  // is being watched.
  const script = 'mkdir -p "$1/sources/s" && echo "$2" > "$1/sources/s/config.json"';
  execFileSync('sh', ['-c', script, 'sh', workspace, JSON.stringify(config)]);
  // Once for the folder, once for its configuration.
  await vi.waitFor(() => expect(named('onSourceChange')).toEqual(expected));

  rmSync(join(workspace, 'sources/s'), { recursive: true });
  await vi.waitFor(() => expect(named('onSourceChange')).toContainEqual(['s', null]));
  calls = [];
  execFileSync('sh', ['-c', script, 'sh', workspace, JSON.stringify(config)]);
  await vi.waitFor(() => expect(named('onSourceChange')).toEqual(expected));
  calls = [];
  put(join(workspace, 'sources/s/config.json'), '{');
  await vi.waitFor(() =>
    expect(named('onValidationError')).toEqual([['sources/s/config.json', expect.objectContaining({ valid: false })]]),
  );
  // Checked once the validation error has arrived: an invalid file is reported as such and not as
  // a change.
  expect(named('onSourceChange')).toEqual([]);
});

test('the connections are reported apart from the configuration', async () => {
  start();
  saveConfig({ ...emptyConfig, colorTheme: 'nord' });
  await vi.waitFor(() => expect(named('onConfigChange')).toHaveLength(1));
  // The colour changed but the connections did not, so only the configuration is reported.
  expect(named('onLlmConnectionsChange')).toEqual([]);

  const file = join(CONFIG_DIR, 'config.json');
  writeFileSync(file, '{');
  await vi.waitFor(() => expect(named('onValidationError')).toHaveLength(1));
  const connection = { slug: 'a', name: 'A', providerType: 'anthropic', authType: 'api_key', createdAt: 1 };
  put(file, { ...emptyConfig, llmConnections: [connection] });
  await vi.waitFor(() => expect(named('onLlmConnectionsChange')).toEqual([[[connection]]]));
});

test('a damaged configuration does not keep the watcher from starting', async () => {
  // Written before the start, so the inventory cannot read the connections and keeps an empty
  // string for them.
  writeFileSync(join(CONFIG_DIR, 'config.json'), '{');
  start();
  put(join(CONFIG_DIR, 'config.json'), emptyConfig);
  // An empty list serializes to `[]`, which differs from that empty string, so even a list without
  // connections is reported.
  await vi.waitFor(() => expect(named('onLlmConnectionsChange')).toEqual([[[]]]));
});

test('a failing listener is reported and stops nothing', async () => {
  // Covers both ways to fail: a promise that rejects later and a throw during the call.
  start({
    onLabelConfigChange: () => Promise.reject(new Error('later')),
    onWorkspacePermissionsChange: () => {
      throw new Error('now');
    },
  });
  put(join(workspace, 'labels/config.json'), '{}');
  put(join(workspace, 'permissions.json'), '{}');
  put(join(workspace, 'automations.json'), '{}');
  await vi.waitFor(() => expect(named('onAutomationsConfigChange')).toEqual([[basename(workspace)]]));
  await vi.waitFor(() =>
    expect(named('onError')).toEqual(
      expect.arrayContaining([
        ['labels/config.json', new Error('later')],
        ['permissions.json', new Error('now')],
      ]),
    ),
  );
});

test('a preset theme comes and goes', async () => {
  // Runs before the start, so that themes written here belong to the inventory and cause no calls.
  ensurePresetThemes();
  start();
  const file = join(getAppThemesDir(), 'mine.json');
  put(file, { name: 'Mine', accent: 'red' });
  await vi.waitFor(() => expect(named('onPresetThemeChange')).toMatchObject([['mine', { theme: { name: 'Mine' } }]]));
  calls = [];
  rmSync(file);
  await vi.waitFor(() => expect(named('onPresetThemeChange')).toEqual([['mine', null]]));
  // `calls` was emptied before the removal, so this one report of the list belongs to it.
  expect(named('onPresetThemesListChange')).toHaveLength(1);
});

test.each([
  ['skills/a/icon.PNG', ['onSkillChange']],
  ['skills/a/notes.md', []],
  ['pages/p/page.json', ['onPagesListChange']],
  ['pages/p/data.json', []],
  ['statuses/icons/todo.svg', ['onStatusIconChange']],
  ['config.json', []],
  ['projects/p/config.json', []],
  ['sessions/s/plans/a.md', []],
])('a writer that names %s causes %j', (path, names) => {
  vi.useFakeTimers();
  try {
    start();
    watcher?.notifyFileChange(path);
    // Well past the debounce of 100 ms, so a scheduled handler has run by now.
    vi.advanceTimersByTime(1000);
    expect(calls.map(([name]) => name)).toEqual(names);
    // Two cases at once: a change still waiting when the watcher stops, whose timer is cleared,
    // and one named after the stop, which is ignored.
    watcher?.notifyFileChange('permissions.json');
    watcher?.stop();
    watcher?.notifyFileChange('permissions.json');
    vi.advanceTimersByTime(1000);
    expect(named('onWorkspacePermissionsChange')).toEqual([]);
  } finally {
    vi.useRealTimers();
  }
});
