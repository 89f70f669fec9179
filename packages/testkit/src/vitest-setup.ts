import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, vi } from 'vitest';

// The configuration folder is fixed when its module loads, so every test file gets a home of its own first, and a
// folder for what it leaves lying about.
const root = mkdtempSync(join(tmpdir(), 'orvik-test-'));
process.env.HOME = join(root, 'home');
process.env.TMPDIR = join(root, 'tmp');
process.env.ORVIK_CONFIG_DIR = join(root, 'home', '.orvik-agent');
mkdirSync(process.env.HOME);
mkdirSync(process.env.TMPDIR);
afterAll(() => rmSync(root, { recursive: true, force: true, maxRetries: 3 }));

// A busy machine takes longer than the second that a wait has by default. `expect.poll` is set in the configuration.
const { waitFor } = vi;
vi.waitFor = (callback, options) =>
  waitFor(callback, typeof options === 'number' ? options : { timeout: 15_000, ...options });
