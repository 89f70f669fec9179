import { findBrowser } from '@orvik/desktop-shell/find-browser';
import { type Browser, chromium } from 'playwright-core';
import { cleanEnvironment } from './clean-env.ts';

/** Starts the installed Chromium without windows, and without its calls to outside hosts. */
export async function launchBrowser(): Promise<Browser> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error('No Chromium found on the search path');
  return chromium.launch({
    executablePath,
    env: cleanEnvironment(),
    args: [
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      '--no-first-run',
      // The windows' pages load their scripts from files.
      '--allow-file-access-from-files',
    ],
  });
}
