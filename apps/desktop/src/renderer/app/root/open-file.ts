/*
 * Opens files and links and reveals files through the bridge. Failures of the bridge don't reach
 * the caller: a file that can't be read comes back as a state with an error, and the other calls
 * end in a toast.
 */
import { messageOf } from '@orvik/shared/utils/errors';
import { getFilePreviewType } from '../../markdown/file-types.ts';
import { bridge } from '../../ui/bridge.ts';
import { t } from '../../ui/i18n.ts';
import { toast } from '../../ui/toast/toast.ts';
import type { FilePreviewState } from './file-preview.ts';

/** Reads a file for an overlay. Null when the system's program has been asked to show it instead. */
export async function openFile(path: string, folder?: string): Promise<FilePreviewState | null> {
  // b.md with the folder /w/docs becomes /w/docs/b.md; without a folder, the path goes on as it
  // is.
  const filePath = isAbsolute(path) || !folder ? path : `${folder}/${path}`;
  const { type } = getFilePreviewType(filePath);
  // The overlay loads the image itself, so it isn't read here.
  if (type === 'image') return { type, filePath };
  if (!type || type === 'pdf') {
    await openExternally(filePath);
    return null;
  }
  try {
    return { type, filePath, content: await bridge().readFile(filePath) };
  } catch (error) {
    return { type, filePath, error: messageOf(error) };
  }
}

export async function openExternally(path: string): Promise<void> {
  try {
    await bridge().openFile(path);
  } catch (error) {
    toast.failure(error, t('toast.failedToOpenFile'));
  }
}

export async function openUrl(url: string): Promise<void> {
  try {
    await bridge().openUrl(url);
  } catch (error) {
    toast.failure(error, t('toast.failedToOpenLink'));
  }
}

export async function revealFile(path: string, fileManager: string): Promise<void> {
  try {
    await bridge().showInFolder(path);
  } catch (error) {
    toast.failure(error, t('toast.failedToReveal', { fileManager }));
  }
}

/**
 * A leading ~ counts as absolute as well, so no folder is put before ~/a.md.
 */
function isAbsolute(path: string): boolean {
  return /^(?:[/~\\]|[A-Za-z]:[/\\]|file:)/.test(path);
}
