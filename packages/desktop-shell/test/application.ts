import { openShell } from '../src/open-shell.ts';

// A small application for the tests that need a process of its own. It tells what happens, one JSON line each.

const [entry = ''] = process.argv.slice(2);
const tell = (...line: unknown[]) => process.stdout.write(`${JSON.stringify(line)}\n`);

const shell = await openShell({ name: 'Trial', id: 'orvik-trial', command: [process.execPath, import.meta.filename] });
if (!shell) {
  tell('handed over');
} else {
  shell.on('secondLaunch', (argv, workingDirectory) => tell('second launch', argv.slice(2), workingDirectory));
  shell.on('lastWindowClosed', () => shell.quit());
  process.on('SIGTERM', () => shell.quit());
  const window = shell.createWindow({
    width: 700,
    height: 500,
    backgroundColor: '#101D19',
    isOwnUrl: (url) => url === entry,
  });
  await window.load(entry);
  tell('loaded');
}
