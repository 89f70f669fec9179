import { type SpawnSyncReturns, spawnSync } from 'node:child_process';
import { messageOf } from '../../utils/errors.ts';
import { rtkEnvironment } from './rtk-detector.ts';

const REWRITE_TIMEOUT_MS = 200;
const BYPASS_PREFIXES: readonly string[] = ['command', 'builtin'];

/** 0 and 3 both come with a rewritten command. */
const REWRITTEN_EXIT_CODES: readonly (number | null)[] = [0, 3];

export interface RtkRewriteOptions {
  /** The program. */
  path: string;
  /** First words of commands that are left alone. */
  exclude: readonly string[];
  onDebug?: ((message: string) => void) | undefined;
  timeoutMs?: number;
}

/** The command in a form that prints less; undefined when it stays as it is, as after any failure. */
export function rewriteWithRtk(
  command: string,
  { path, exclude, onDebug, timeoutMs = REWRITE_TIMEOUT_MS }: RtkRewriteOptions,
): string | undefined {
  const firstWord = command.trim().split(/\s/, 1)[0] ?? '';
  if (!firstWord || BYPASS_PREFIXES.includes(firstWord) || exclude.includes(firstWord)) return undefined;

  let child: SpawnSyncReturns<string>;
  try {
    child = spawnSync(path, ['rewrite', command], {
      encoding: 'utf8',
      timeout: timeoutMs,
      killSignal: 'SIGKILL',
      env: rtkEnvironment(),
      windowsHide: true,
    });
  } catch (error) {
    // A command with a null byte cannot be an argument.
    onDebug?.(`[rtk] unexpected error: ${messageOf(error)}`);
    return undefined;
  }
  const { error, status, stdout } = child;
  if (error) {
    onDebug?.(`[rtk] spawn failed: ${error.message}`);
    return undefined;
  }
  const rewritten = stdout.trim();
  if (!REWRITTEN_EXIT_CODES.includes(status) || !rewritten || rewritten === command) return undefined;
  onDebug?.(`[rtk] "${command}" → "${rewritten}"`);
  return rewritten;
}
