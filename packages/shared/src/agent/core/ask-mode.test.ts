/*
 * Checks the wrapped command lines by running them in bash, with a small shell script in place of
 * osascript or brew that prints what it was given.
 */
import { execFileSync } from 'node:child_process';
import { accessSync, constants, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { wrapCommandForMacAdminPrompt } from './ask-mode.ts';

/** Runs a command line with a stand-in for one program and gives what the stand-in prints. */
function runWith(program: string, script: string, command: string): string {
  const folder = mkdtempSync(join(tmpdir(), 'admin-'));
  writeFileSync(join(folder, program), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  const env = { PATH: `${folder}:${process.env.PATH}` };
  return execFileSync('bash', ['-c', command], { encoding: 'utf8', env, stdio: ['ignore', 'pipe', 'inherit'] });
}

test('the administrator runs exactly the approved command', () => {
  const command = `installer -pkg 'My "$App" it\\s.pkg' -target /`;
  // `$1` is `-e` and `$2` the AppleScript text, already freed of its shell quotes.
  const script = runWith('osascript', 'printf %s "$2"', wrapCommandForMacAdminPrompt(command));
  const [, text = ''] = /^do shell script "(.*)" with administrator privileges$/.exec(script) ?? [];
  // Undoing the AppleScript escapes must give back the quotes, the dollar sign and the backslash
  // unchanged.
  expect(text.replace(/\\(["\\])/g, '$1')).toBe(command);
});

test('Homebrew runs as the user and asks for the password through a helper', () => {
  const wrapped = wrapCommandForMacAdminPrompt('brew install --cask x');
  const [helper = '', args] = runWith('brew', 'printf "%s\\n%s" "$SUDO_ASKPASS" "$*"', wrapped).split('\n');
  expect(args).toBe('install --cask x');
  expect(() => accessSync(helper, constants.X_OK)).not.toThrow();
});
