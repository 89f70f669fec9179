import { mkdirSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

// The configuration folder is fixed when its module loads: import this one first. It gives the process a home of its
// own, and a folder for what it leaves lying about.
export const testRoot = mkdtempSync(join(tmpdir(), 'orvik-test-'));
process.env.HOME = join(testRoot, 'home');
process.env.TMPDIR = join(testRoot, 'tmp');
process.env.ORVIK_CONFIG_DIR = join(testRoot, 'home', '.orvik-agent');
mkdirSync(process.env.HOME);
mkdirSync(process.env.TMPDIR);
