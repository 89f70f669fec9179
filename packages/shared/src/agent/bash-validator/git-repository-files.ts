/**
 * Whether a write could make or change a git repository. Git runs programs that a repository's configuration names, also
 * for `git status`: whoever may write such a file unasked can run anything through a command that only reads.
 */
export function isGitRepositoryFile(path: string): boolean {
  // Also the short name, the trailing dots and the streams by which Windows finds the same file.
  return path.split(/[\\/]/).some((part) => /^(?:\.git|git~\d+|head)[. ]*(?::.*)?$/i.test(part));
}
