/*
 * Pins down small helpers of the interface with literal inputs and expected results: path styles,
 * colours, source states, the geometry of moved rows and the pointer light. The helpers are called
 * directly, without rendering a component.
 */
import type { FolderSourceConfig } from '@orvik/shared/ports/sources';
import { expect, test } from 'vitest';
import { getSourceConnectionStatus } from './icons/source-status.ts';
import { invertMove } from './motion/FlipReorder.tsx';
import { pointerGradientStyle } from './motion/pointer-gradient.ts';
import { isForeignPlatformPath } from './platform-path.ts';
import { entityColorToCss } from './theme/entity-color.ts';

// A drive letter with either slash, or a leading double backslash, marks a Windows path. It is
// foreign only to a reference of the other style; an empty or null reference makes nothing
// foreign.
test.each<[string, string | null, boolean]>([
  ['C:\\work', '/home/a', true],
  ['c:/work', '/home/a', true],
  ['\\\\server\\share', '/home/a', true],
  ['/srv', 'C:\\Users', true],
  ['D:\\x', 'C:\\Users', false],
  ['/srv', '/home/a', false],
  ['C:\\work', '', false],
  ['/srv', null, false],
])('%s is foreign to %s: %s', (path, reference, isForeign) => {
  expect(isForeignPlatformPath(path, reference)).toBe(isForeign);
});

// A number after the slash becomes the share mixed with transparent, and a missing dark colour
// falls back to the light one.
test.each([
  ['accent', 'var(--accent-raw)'],
  ['foreground/50', 'color-mix(in srgb, var(--fg-base) 50%, transparent)'],
  ['#2e7fd1', '#2e7fd1'],
  [{ light: 'red', dark: 'pink' }, 'light-dark(red, pink)'],
  [{ light: 'red' }, 'light-dark(red, red)'],
])('colour %j', (color, css) => {
  expect(entityColorToCss(color)).toBe(css);
});

test.each<[Partial<FolderSourceConfig>, boolean, string]>([
  [{ type: 'mcp', mcp: { transport: 'stdio' } }, false, 'local_disabled'],
  [{ type: 'mcp', mcp: { transport: 'stdio' }, connectionStatus: 'failed' }, true, 'failed'],
  [{ type: 'mcp', mcp: { authType: 'oauth' } }, true, 'needs_auth'],
  [{ type: 'mcp', mcp: { authType: 'oauth' }, isAuthenticated: true }, true, 'connected'],
  [{ type: 'api', api: { baseUrl: '', authType: 'none' } }, true, 'connected'],
])('state of a source, case %#', (fields, localEnabled, status) => {
  // The row's fields come last, so they replace these defaults, `type` included.
  const config = { id: 's', slug: 's', name: 'S', provider: 's', enabled: true, type: 'api' as const, ...fields };
  const source = { config, guide: null, folderPath: '', workspaceRootPath: '', workspaceId: 'w' };
  expect(getSourceConnectionStatus(source, localEnabled)).toBe(status);
});

test('a moved row starts where it was', () => {
  const from = { left: 10, top: 100, width: 200, height: 40 };
  const to = { left: 0, top: 20, width: 100, height: 40 };
  // Old position minus new: 10 - 0 and 100 - 20.
  expect(invertMove(from, to, 'translate', 'both')).toBe('translate(10px, 80px)');
  // Width 200 over 100 gives the scale 2; axis `x` leaves the vertical shift at 0 and its scale at
  // 1.
  expect(invertMove(from, to, 'scale', 'x')).toBe('translate(10px, 0px) scale(2, 1)');
  // Only the width differs, so a pure translation has nothing to invert.
  expect(invertMove(from, { ...from, width: 9 }, 'translate', 'both')).toBeNull();
});

test('the light of a strip stays whole at its ends', () => {
  const center = (y: number | null, height: number) =>
    /36%, transparent\) (\d+)px/.exec(String(pointerGradientStyle(y, height).backgroundImage))?.[1];
  // The centre keeps 160 px from an end, so 0 becomes 160 and 500 stays. A strip of 100 is too
  // short for that and uses its middle, 50. Without a pointer there is no gradient to match.
  expect([center(0, 1000), center(500, 1000), center(0, 100), center(null, 1000)]).toEqual([
    '160',
    '500',
    '50',
    undefined,
  ]);
});
