import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { open, rename, rm } from 'node:fs/promises';

/** Puts a whole new text in a file's place: after a crash at any moment, the old or the new text is there. */
export async function replaceFile(target: string, text: Iterable<string>): Promise<void> {
  const temporary = `${target}.${uniquePart()}.tmp`;
  await writeTemporaryFile(temporary, text);
  await replaceFileRecoverably(temporary, target);
}

export async function writeTemporaryFile(file: string, text: Iterable<string>): Promise<void> {
  // Exclusive: another process may write the same session.
  const handle = await open(file, 'wx', 0o600);
  try {
    try {
      await handle.writeFile(text, 'utf8');
      // Without it, a power cut after the renaming could leave an empty file under the final name.
      await handle.datasync();
    } finally {
      await handle.close();
    }
  } catch (error) {
    await discard(file);
    throw error;
  }
}

/** Renames onto the target. Where a file that is in use cannot be replaced, the target is moved out of the way first. */
export async function replaceFileRecoverably(temporary: string, target: string): Promise<void> {
  try {
    await rename(temporary, target);
    return;
  } catch (error) {
    if (!existsSync(target)) {
      await discard(temporary);
      throw error;
    }
  }
  const rollback = `${target}.${uniquePart()}.rollback.tmp`;
  try {
    await rename(target, rollback);
    await rename(temporary, target);
  } catch (error) {
    if (!existsSync(target)) await rename(rollback, target).catch(() => {});
    await discard(temporary);
    throw error;
  }
  await discard(rollback);
}

function uniquePart(): string {
  return `${process.pid}.${randomBytes(6).toString('hex')}`;
}

async function discard(file: string): Promise<void> {
  await rm(file, { force: true }).catch(() => {});
}
