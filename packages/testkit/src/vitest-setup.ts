import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { vi } from 'vitest';

// The configuration folder is fixed when its module loads, so every test file gets a home of its own first.
const home = mkdtempSync(join(tmpdir(), 'orvik-test-'));
process.env.HOME = home;
process.env.ORVIK_CONFIG_DIR = join(home, '.orvik-agent');

// A busy machine takes longer than the second that a wait has by default. `expect.poll` is set in the configuration.
const { waitFor } = vi;
vi.waitFor = (callback, options) =>
  waitFor(callback, typeof options === 'number' ? options : { timeout: 15_000, ...options });
