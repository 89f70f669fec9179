import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';

interface BuildTarget {
  /** Vite configuration. */
  config: string;
  /** The file that shows when it was last built. */
  output: string;
  /** Folders whose files end up in it. */
  sources: string[];
}

const APP = join(import.meta.dirname, '..');
const PACKAGES = join(APP, '../../packages');
const COMMON = ['src/shared', 'src/transport'].map((folder) => join(APP, folder));

/** The pages of the windows, and the script that gives them their API. */
const TARGETS: BuildTarget[] = [
  {
    config: join(APP, 'src/renderer/vite.config.ts'),
    output: join(APP, 'dist/renderer/index.html'),
    sources: [join(APP, 'src/renderer'), ...COMMON, join(PACKAGES, 'shared/src')],
  },
  {
    config: join(APP, 'src/bridge/vite.config.ts'),
    output: join(APP, 'dist/bridge/bridge.js'),
    sources: [join(APP, 'src/bridge'), ...COMMON, join(PACKAGES, 'shared/src'), join(PACKAGES, 'server-core/src')],
  },
];

/** Builds what is older than its sources. Call it before the first window opens. */
export async function buildWhatIsStale(): Promise<void> {
  for (const { config, output, sources } of TARGETS) {
    const builtAt = await stat(output).then(
      (file) => file.mtimeMs,
      () => 0,
    );
    const changes = await Promise.all([join(APP, '../../package-lock.json'), ...sources].map(lastChange));
    if (Math.max(...changes) < builtAt) continue;
    const { build } = await import('vite');
    await build({ configFile: config, logLevel: 'warn' });
  }
}

async function lastChange(path: string): Promise<number> {
  const entry = await stat(path);
  // A folder changes when a file in it comes or goes.
  if (!entry.isDirectory()) return entry.mtimeMs;
  const children = (await readdir(path)).filter((name) => !/\.test\.tsx?$/.test(name));
  return Math.max(entry.mtimeMs, ...(await Promise.all(children.map((name) => lastChange(join(path, name))))));
}
