/** The last segment of a path, which names what lies there. */
export function getPathName(path: string): string {
  return path.split(/[\\/]/).at(-1) || path;
}

/** Whether the path is written as on the other kind of system than the reference path. */
export function isForeignPlatformPath(path: string, referencePath: string | null | undefined): boolean {
  if (!referencePath) return false;
  if (referencePath.startsWith('/')) return /^([a-z]:[\\/]|\\\\)/i.test(path);
  return path.startsWith('/');
}
