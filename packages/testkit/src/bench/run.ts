import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { cleanEnvironment } from '../clean-env.ts';

// Runs the files of `subjects`, or those named on the command line: `npm run bench -- sessions transport`. Each gets a
// process and a home folder of its own, so that none meets the memory, the compiled code or the files of another.

const folder = join(import.meta.dirname, 'subjects');
const subjects = readdirSync(folder).map((file) => basename(file, '.ts'));
const named = process.argv.slice(2);
const unknown = named.filter((name) => !subjects.includes(name));
if (unknown.length > 0) throw new Error(`Unknown: ${unknown.join(', ')}. Known: ${subjects.join(', ')}`);

for (const subject of named.length > 0 ? named : subjects) {
  const env = cleanEnvironment();
  const home = env.HOME ?? '';
  try {
    const child = spawn(process.execPath, [join(folder, `${subject}.ts`)], {
      env: { ...env, ORVIK_CONFIG_DIR: join(home, '.orvik-agent') },
      stdio: 'inherit',
    });
    const [code] = await once(child, 'exit');
    if (code !== 0) process.exitCode = 1;
  } finally {
    rmSync(home, { recursive: true, force: true });
  }
}
