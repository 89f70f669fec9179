import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { KeyPress } from './shell-host.ts';

/** The world in which the shell's own scripts run, unseen by the page. */
export const SHELL_WORLD = 'orvik-shell';
/** Function of that world that reaches the host. */
export const SHELL_BINDING = 'orvikShellTell';

/** What the script that watches a page tells. */
export type PageEvent =
  | ['shortcut', key: KeyPress]
  | ['navigate', url: string, type: 'push' | 'replace' | 'reload' | 'traverse']
  | ['focus']
  | ['blur']
  | ['dark', isDark: boolean]
  | ['window', url: string]
  | ['inspect'];

export interface WatchSettings {
  title: string;
  debug: boolean;
  /** Address of an image, for a page that names none. */
  icon?: string | undefined;
}

export function composeWatchScript(settings: WatchSettings): string {
  return `(() => {\n${readPageScript('watch')}\nwatchPage(${JSON.stringify(settings)});\n})()`;
}

/** An expression that calls a function of the dialog script. */
export function composeDialogCall(name: 'showMessageBox' | 'showFolder', argument: unknown): string {
  return `(() => {\n${readPageScript('dialog')}\nreturn dialogs.${name}(${JSON.stringify(argument)});\n})()`;
}

const sources = new Map<string, string>();

function readPageScript(name: string): string {
  const source = sources.get(name) ?? readFileSync(join(import.meta.dirname, 'page', `${name}.js`), 'utf8');
  sources.set(name, source);
  return source;
}
