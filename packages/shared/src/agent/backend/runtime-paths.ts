import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { rgPath } from '@vscode/ripgrep';
import { APP_ROOT } from '../../config/paths.ts';

const SDK = '@anthropic-ai/claude-agent-sdk';

/** The agent's executable, from the package that its SDK brings for this platform; undefined when it is missing. */
export function resolveClaudeBinaryPath(): string | undefined {
  const fromSdk = createRequire(createRequire(import.meta.url).resolve(SDK));
  const platform = `${process.platform}-${process.arch}`;
  const executable = process.platform === 'win32' ? 'claude.exe' : 'claude';
  for (const name of [platform, `${platform}-musl`]) {
    try {
      return fromSdk.resolve(`${SDK}-${name}/${executable}`);
    } catch {
      // Not the package of this platform.
    }
  }
  return undefined;
}

export interface OmniRuntimePaths {
  /** Entry script of the agent server. */
  omniServer: string | undefined;
  /** Loaded into the agent server at its start. */
  interceptor: string | undefined;
  /** Runs the agent server. */
  node: string;
}

export function resolveOmniRuntimePaths(): OmniRuntimePaths {
  return {
    omniServer: existing('packages/omni-agent-server/src/index.ts'),
    interceptor: existing('dist/interceptor.cjs'),
    node: process.execPath,
  };
}

/** The text searcher; undefined when it is missing. */
export function resolveRipgrepPath(): string | undefined {
  return existsSync(rgPath) ? rgPath : undefined;
}

function existing(path: string): string | undefined {
  const absolute = join(APP_ROOT, path);
  return existsSync(absolute) ? absolute : undefined;
}
