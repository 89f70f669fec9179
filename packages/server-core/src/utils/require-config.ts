import { loadStoredConfig } from '@orvik/shared/config/storage';

/** For a caller who would take a setting for saved: without a configuration the stores keep nothing and don't say so. */
export function requireConfig(): void {
  if (!loadStoredConfig()) throw new Error('The setting cannot be saved: there is no config.json');
}
