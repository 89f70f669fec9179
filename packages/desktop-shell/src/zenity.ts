import { execFile } from 'node:child_process';
import { findProgram } from './find-browser.ts';

/** What the user's answer to the dialog prints: nothing when it was dismissed. Undefined without the program. */
export async function runZenity(args: string[]): Promise<string | undefined> {
  const program = findProgram(['zenity']);
  if (!program) return undefined;
  const { promise, resolve } = Promise.withResolvers<string>();
  // Dismissed dialogs end with an error code.
  execFile(program, args, (_error, output) => resolve(output));
  return promise;
}
