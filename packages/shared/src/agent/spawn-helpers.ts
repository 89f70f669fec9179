import { lstatSync } from 'node:fs';

const MISSING_BINARY = /Claude Code (?:native binary|executable) not found at\s+(.+?)\.?\s*(?:Please ensure .*)?$/m;
const SPAWN_THEN_ENOENT = /\bspawn\b[\s\S]*\bENOENT\b/;

/** Whether a process did not start because a file is missing. */
export function isSpawnEnoent(failure: {
  errorCode?: string | undefined;
  errorSyscall?: string | undefined;
  rawErrorMsg?: string | undefined;
  stderr?: string | undefined;
}): boolean {
  const { errorCode, errorSyscall, rawErrorMsg = '', stderr = '' } = failure;
  return (
    (errorCode === 'ENOENT' && errorSyscall?.startsWith('spawn') === true) ||
    SPAWN_THEN_ENOENT.test(rawErrorMsg) ||
    SPAWN_THEN_ENOENT.test(stderr) ||
    MISSING_BINARY.test(rawErrorMsg)
  );
}

/** The path of the executable that the agent SDK did not find. */
export function extractSdkReportedBinaryPath(message: string): string | undefined {
  return MISSING_BINARY.exec(message)?.[1];
}

/** False for a symbolic link, also when it leads to a folder. */
export function isExistingDirectory(path: string | undefined): boolean {
  if (!path) return false;
  return lstatSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
}
