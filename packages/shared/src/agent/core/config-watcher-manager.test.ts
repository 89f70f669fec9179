/*
 * Checks that the manager keeps at most one watcher running, starts none when headless, and hands
 * reports to the handlers held at that moment. The createWatcher used here records each watcher's
 * callbacks and whether it was stopped, so a test can act as the watcher by calling those
 * callbacks itself.
 */
import { expect, test } from 'vitest';
import type { ConfigWatcherCallbacks } from '../../config/watcher-types.ts';
import { ConfigWatcherManager } from './config-watcher-manager.ts';

function setUp(isHeadless = false) {
  const watchers: { callbacks: ConfigWatcherCallbacks; stopped: boolean }[] = [];
  const lines: string[] = [];
  const manager = new ConfigWatcherManager({
    workspaceRootPath: '/w',
    isHeadless,
    onDebug: (line) => lines.push(line),
    // Every call adds a record, so the length of watchers tells how often the manager really
    // started one.
    createWatcher: (_path, callbacks) => {
      const watcher = { callbacks, stopped: false };
      watchers.push(watcher);
      return {
        stop: () => {
          watcher.stopped = true;
        },
      };
    },
  });
  return { manager, watchers, lines };
}

test('one watcher runs at a time, and none without windows', () => {
  const { manager, watchers } = setUp();
  manager.start();
  manager.start();
  expect(watchers).toHaveLength(1);
  manager.stop();
  expect([watchers[0]?.stopped, manager.isRunning()]).toEqual([true, false]);
  // After a stop the manager holds no watcher, so this start creates a second one instead of
  // returning early.
  manager.start();
  expect(watchers).toHaveLength(2);

  const headless = setUp(true);
  headless.manager.start();
  expect([headless.watchers, headless.manager.isRunning()]).toEqual([[], false]);
});

test('the handlers of the moment get what the watcher reports', () => {
  const { manager, watchers, lines } = setUp();
  const reports: unknown[] = [];
  manager.updateCallbacks({ onSourceChange: () => reports.push('old') });
  manager.start();
  // Replaces onSourceChange after the watcher has received its callbacks; 'old' must then stay out
  // of reports.
  manager.updateCallbacks({
    onSourceChange: (...report) => reports.push(report),
    onValidationError: (...report) => reports.push(report),
  });
  watchers[0]?.callbacks.onSourceChange?.('s', null);
  const issue = { file: 'f', path: '', severity: 'error' as const };
  const errors = ['a', 'b'].map((message) => ({ ...issue, message }));
  watchers[0]?.callbacks.onValidationError?.('config.json', { valid: false, errors, warnings: [] });
  expect(reports).toEqual([
    ['s', null],
    ['config.json', ['a', 'b']],
  ]);
  expect(lines).toContain('[ConfigWatcherManager] Source changed: s deleted');
});
