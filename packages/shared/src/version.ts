import manifest from '../package.json' with { type: 'json' };

/** @contract */
export const APP_VERSION: string = manifest.version;

/** @contract */
export function getAppVersion(): string {
  return APP_VERSION;
}
