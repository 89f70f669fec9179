import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { dropInheritedAppEnv } from '@orvik/server-core/runtime/headless-platform';
import { setPowerShellValidatorRoot } from '@orvik/shared/agent/powershell-parser';
import { APP_ROOT } from '@orvik/shared/config/paths';
import { enableDebug } from '@orvik/shared/utils/debug';
import { APP_VERSION } from '@orvik/shared/version';
import { isDebugMode } from '../logger.ts';
import { prepareWindowsTools } from './windows-tools.ts';

const APP_DIR = join(APP_ROOT, 'apps/desktop');

/** Tells the programs that agents and tools start where the application's own files are, and which version it is. */
export function prepareEnvironment(env: NodeJS.ProcessEnv = process.env): void {
  dropInheritedAppEnv(env);
  const resources = join(APP_DIR, 'resources');
  const programs = join(resources, 'bin', `${process.platform}-${process.arch}`);
  const uv = join(programs, process.platform === 'win32' ? 'uv.exe' : 'uv');
  Object.assign(env, {
    ORVIK_IS_PACKAGED: 'false',
    ORVIK_AGENT_VERSION: APP_VERSION,
    ORVIK_RESOURCES_BASE: APP_DIR,
    // A child must not take the resources of the project that it works in for the application's.
    ORVIK_BUNDLED_ASSETS_ROOT: APP_DIR,
    ORVIK_SCRIPTS: join(resources, 'scripts'),
    ORVIK_UV: existsSync(uv) ? uv : 'uv',
    PATH: [...[join(resources, 'bin'), programs].filter(existsSync), env.PATH].join(delimiter),
  });
  setPowerShellValidatorRoot(resources);
  // Agents run elsewhere when the server does.
  if (process.platform === 'win32' && !env.ORVIK_SERVER_URL) prepareWindowsTools(env);
  if (!isDebugMode) return;
  env.ORVIK_DEBUG = '1';
  enableDebug();
}
