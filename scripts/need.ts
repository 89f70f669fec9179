import { spawnSync } from 'node:child_process';
import { accessSync, constants, existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

// Makes sure that the programs named on the command line are there: `node scripts/need.ts browser display`.
// Runs before node_modules can be relied on, so it imports only what Node brings.

interface Need {
  what: string;
  /** Any one of these on the search path will do. */
  programs: string[];
  debian: string;
  elsewhere: string;
}

const NEEDS: Record<string, Need> = {
  browser: {
    what: 'Chromium, Chrome or Edge',
    programs: ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge', 'msedge'],
    debian: 'chromium',
    elsewhere: 'install one of them, or name its program in ORVIK_BROWSER',
  },
  display: {
    what: 'a virtual display',
    programs: ['Xvfb'],
    debian: 'xvfb',
    elsewhere: 'install Xvfb with the package manager of this system',
  },
  'window-manager': {
    what: 'a window manager for the virtual display',
    programs: ['openbox'],
    debian: 'openbox',
    elsewhere: 'install openbox with the package manager of this system',
  },
  bus: {
    what: 'D-Bus',
    programs: ['dbus-daemon'],
    debian: 'dbus',
    elsewhere: 'install dbus with the package manager of this system',
  },
};

const missing = process.argv.slice(2).flatMap((name) => {
  const need = NEEDS[name];
  if (!need) throw new Error(`Unknown need: ${name}. Known: ${Object.keys(NEEDS).join(', ')}`);
  return isThere(need) ? [] : [need];
});

if (missing.length > 0) {
  const packages = missing.map((need) => need.debian);
  const onDebian = existsSync('/etc/debian_version');
  if (onDebian && process.getuid?.() === 0) {
    console.log(`Installing ${packages.join(', ')}`);
    const apt = (...args: string[]) =>
      spawnSync('apt-get', args, {
        stdio: ['ignore', 'ignore', 'inherit'],
        env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
      }).status === 0;
    if (!apt('update', '-q') || !apt('install', '-yq', '--no-install-recommends', ...packages)) process.exit(1);
  } else {
    for (const need of missing) console.error(`Missing: ${need.what}`);
    console.error(
      onDebian
        ? `Install with: sudo apt-get install ${packages.join(' ')}`
        : missing.map((need) => `- ${need.elsewhere}`).join('\n'),
    );
    process.exit(1);
  }
}

function isThere(need: Need): boolean {
  if (need.debian === 'chromium' && (process.env.ORVIK_BROWSER || installedApplication())) return true;
  const folders = (process.env.PATH ?? '').split(delimiter);
  return need.programs.some((program) => folders.some((folder) => isExecutable(join(folder, program))));
}

/** Browsers on macOS and Windows do not stand on the search path. */
function installedApplication(): boolean {
  return [
    '/Applications/Google Chrome.app',
    '/Applications/Chromium.app',
    '/Applications/Microsoft Edge.app',
    'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
    'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe',
  ].some((path) => existsSync(path));
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
