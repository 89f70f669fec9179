/*
 * Exposes the package manifest's version as a constant and through a function.
 */
import manifest from '../package.json' with { type: 'json' };

export const APP_VERSION: string = manifest.version;

/** @contract */
export function getAppVersion(): string {
  return APP_VERSION;
}
