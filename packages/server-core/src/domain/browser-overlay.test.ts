import { expect, test } from 'vitest';
import { shouldActivateBrowserOverlay } from './browser-overlay.ts';

test.each([
  ['browser_tool', { command: 'click @e1' }, true],
  ['mcp__session__browser_tool', { command: ' Navigate https://a.example' }, true],
  ['browser_tool', { command: 'OPEN' }, false],
  ['browser_tool', { command: ' ' }, false],
  ['browser_tool', {}, false],
  ['Bash', { command: 'click' }, false],
])('%s %j takes the browser in hand: %s', (tool, input, expected) => {
  expect(shouldActivateBrowserOverlay(tool, input)).toBe(expected);
});
