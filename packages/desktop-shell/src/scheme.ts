import { execFile } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { atomicWriteFileSync } from '@orvik/shared/utils/files';
import type { ShellOptions } from './shell-host.ts';

/** Writes the application's desktop entry and makes it the user's program for links of the scheme. */
export async function registerScheme(options: ShellOptions, scheme: string): Promise<void> {
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'applications');
  mkdirSync(folder, { recursive: true });
  const entry = `${options.id}.desktop`;
  atomicWriteFileSync(join(folder, entry), composeDesktopEntry(options, scheme));
  await promisify(execFile)('xdg-mime', ['default', entry, `x-scheme-handler/${scheme}`]);
}

function composeDesktopEntry({ name, id, icon, command }: ShellOptions, scheme: string): string {
  const lines = {
    Type: 'Application',
    Name: name,
    // Quoting of the command line, then of the file's text.
    Exec: `${command.map(quoteArgument).join(' ')} %u`.replaceAll('\\', '\\\\'),
    ...(icon && { Icon: icon }),
    MimeType: `x-scheme-handler/${scheme};`,
    StartupWMClass: id,
  };
  const text = Object.entries(lines).map(([key, value]) => `${key}=${value}\n`);
  return `[Desktop Entry]\n${text.join('')}`;
}

function quoteArgument(argument: string): string {
  // Simple openers take quotes for a part of the name.
  if (/^[\w@+=:,./-]+$/.test(argument)) return argument;
  return `"${argument.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`;
}
