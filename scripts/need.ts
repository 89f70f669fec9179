/*
 * Looks up each argument in a table, keeps the needs whose check fails, then installs their Debian
 * packages or prints how to get them. Installing takes both root and a Debian system; otherwise
 * the exit code is 1, so a calling command stops. When nothing is missing it ends silently.
 */
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { findBrowser, findProgram } from '../packages/desktop-shell/src/find-browser.ts';

// Makes sure that the programs named on the command line are there: `node scripts/need.ts browser display`.
// Runs before node_modules can be relied on, so it imports nothing that is installed.

interface Need {
  what: string;
  isThere(): boolean;
  /** Names of packages. */
  debian: string;
  elsewhere: string;
}

const NEEDS: Record<string, Need> = {
  browser: {
    what: 'Chromium, Chrome or Edge',
    isThere: () => findBrowser() !== null,
    debian: 'chromium',
    elsewhere: 'install one of them, or name its program in ORVIK_BROWSER',
  },
  display: {
    what: 'a virtual display, and keys for it',
    // Both programs must be found; if one is absent, both packages are requested.
    isThere: () => findProgram(['Xvfb']) !== null && findProgram(['xdotool']) !== null,
    debian: 'xvfb xdotool',
    elsewhere: 'install Xvfb and xdotool with the package manager of this system',
  },
  'window-manager': {
    what: 'a window manager for the virtual display',
    isThere: () => findProgram(['openbox']) !== null,
    debian: 'openbox',
    elsewhere: 'install openbox with the package manager of this system',
  },
  bus: {
    what: 'D-Bus',
    isThere: () => findProgram(['dbus-daemon']) !== null,
    debian: 'dbus',
    elsewhere: 'install dbus with the package manager of this system',
  },
};

/**
 * An unknown name throws here, before anything is installed.
 */
const missing = process.argv.slice(2).flatMap((name) => {
  const need = NEEDS[name];
  if (!need) throw new Error(`Unknown need: ${name}. Known: ${Object.keys(NEEDS).join(', ')}`);
  return need.isThere() ? [] : [need];
});

if (missing.length > 0) {
  // One need may list several packages, and apt-get must get each as its own argument: browser and
  // display give chromium, xvfb, xdotool.
  const packages = missing.flatMap((need) => need.debian.split(' '));
  const onDebian = existsSync('/etc/debian_version');
  // getuid does not exist on Windows, hence the optional call.
  if (onDebian && process.getuid?.() === 0) {
    console.log(`Installing ${packages.join(', ')}`);
    // Without a shell, a program that cannot start yields a null status, which counts as failure.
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
