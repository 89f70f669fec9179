import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

/** Path of the installed Chromium, Chrome or Edge: the one named in `ORVIK_BROWSER`, else the first found. */
export function findBrowser(env: NodeJS.ProcessEnv = process.env): string | null {
  return (
    env.ORVIK_BROWSER ||
    findProgram(
      ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge', 'msedge'],
      env,
    ) ||
    (APPLICATIONS.find(isExecutable) ?? null)
  );
}

/** The first of the programs that is on the search path. */
export function findProgram(names: readonly string[], env: NodeJS.ProcessEnv = process.env): string | null {
  const folders = (env.PATH ?? '').split(delimiter);
  return folders.flatMap((folder) => names.map((name) => join(folder, name))).find(isExecutable) ?? null;
}

/** On macOS and Windows browsers do not stand on the search path. */
const APPLICATIONS = [
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
  '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
  'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
  'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe',
];

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
