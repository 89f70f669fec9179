import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { messageOf } from '@orvik/shared/utils/errors';
import { isDebugMode, mainLog } from './logger.ts';

const MARKER = '__ENV_START__';
const TIMEOUT_MS = 5_000;
const SYSTEM_PATH = '/usr/bin:/bin:/usr/sbin:/sbin';

/**
 * Takes over the environment of the user's login shell. macOS starts applications without it, and then agents don't find
 * the programs that work in a terminal. A debug run comes from a terminal and has it already.
 */
export function loadShellEnv(platform: NodeJS.Platform = process.platform): void {
  if (platform !== 'darwin' || isDebugMode) return;
  const shell = process.env.SHELL || '/bin/zsh';
  mainLog.info(`[shell-env] Loading environment from ${shell}`);
  try {
    const variables = readLoginEnvironment(shell);
    Object.assign(process.env, variables);
    mainLog.info(`[shell-env] Loaded ${Object.keys(variables).length} environment variables`);
  } catch (error) {
    mainLog.warn(`[shell-env] Failed to load shell environment: ${messageOf(error)}`);
    mainLog.warn('[shell-env] Adding common paths as fallback');
    process.env.PATH = addCommonFolders(process.env.PATH || SYSTEM_PATH, process.env.HOME ?? '');
  }
}

function readLoginEnvironment(shell: string): Record<string, string> {
  const { HOME, USER, TMPDIR } = process.env;
  const program = process.execPath.replaceAll("'", "'\\''");
  // As JSON, since a value may have several lines.
  const print = `echo ${MARKER} && '${program}' -p 'JSON.stringify(process.env)'`;
  const output = execFileSync(shell, ['-l', '-i', '-c', print], {
    encoding: 'utf8',
    timeout: TIMEOUT_MS,
    // An interactive shell ignores the signal that asks it to end.
    killSignal: 'SIGKILL',
    stdio: 'pipe',
    env: {
      HOME,
      USER,
      TMPDIR,
      SHELL: shell,
      TERM: 'xterm-256color',
      // A start-up file may call a tool that macOS would offer to install.
      APPLE_SUPPRESS_DEVELOPER_TOOL_POPUP: '1',
      GIT_TERMINAL_PROMPT: '0',
    },
  });
  // Start-up files print before the marker, files run at the end after the JSON line.
  return JSON.parse(output.split(`${MARKER}\n`)[1]?.split('\n')[0] ?? '');
}

function addCommonFolders(path: string, home: string): string {
  const common = [
    '/opt/homebrew/bin',
    '/opt/homebrew/sbin',
    '/usr/local/bin',
    '/usr/local/sbin',
    ...['.local/bin', '.bun/bin', '.cargo/bin'].map((folder) => join(home, folder)),
  ];
  return [...new Set([...common, ...path.split(':')])].join(':');
}
