import { cpSync, existsSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { debug } from '../utils/debug.ts';
import { getBundledAssetsDir } from '../utils/paths.ts';
import { CONFIG_DIR } from './paths.ts';

const TOOL_ICONS_DIR_NAME = 'tool-icons';

/** The icons of command-line tools with `tool-icons.json`, which maps commands to them. */
export function getToolIconsDir(): string {
  return join(CONFIG_DIR, TOOL_ICONS_DIR_NAME);
}

/** Adds the icons that ship with the application. One that is there stays: it may be the user's own. */
export function ensureToolIcons(): void {
  const installed = getToolIconsDir();
  mkdirSync(installed, { recursive: true });
  const bundled = getBundledAssetsDir(TOOL_ICONS_DIR_NAME);
  if (!bundled) return;
  try {
    for (const name of readdirSync(bundled)) {
      const target = join(installed, name);
      if (!existsSync(target)) cpSync(join(bundled, name), target);
    }
  } catch (error) {
    debug('[config] Failed to copy tool icons:', error);
  }
}
