import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

// The configuration folder is fixed when its module loads, so every test file gets a home of its own first.
const home = mkdtempSync(join(tmpdir(), 'orvik-test-'));
process.env.HOME = home;
process.env.ORVIK_CONFIG_DIR = join(home, '.orvik-agent');
