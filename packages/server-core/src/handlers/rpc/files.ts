import { readFile, stat } from 'node:fs/promises';
import { basename, isAbsolute } from 'node:path';
import { getWorkspaceByNameOrId } from '@orvik/shared/config/storage';
import { t } from '@orvik/shared/i18n/t';
import type { RpcRequestContext, RpcServer } from '@orvik/shared/protocol/rpc';
import { hasErrorCode, messageOf } from '@orvik/shared/utils/errors';
import { type FileAttachment, readFileAttachment, toDataUrl } from '@orvik/shared/utils/files';
import { listDirectory, searchFiles } from '../../services/folder-browser.ts';
import { storeAttachment } from '../../services/store-attachment.ts';
import { requestClientOpenFileDialog } from '../../transport/capabilities.ts';
import { getWorkspaceAllowedDirs, validateFilePath } from '../../utils/file-access.ts';
import { createThumbnail, resizeIconBuffer } from '../../utils/image.ts';
import type { HandlerDeps } from '../deps.ts';
import { getCallerWorkspaceId } from '../utils.ts';

const THUMBNAIL_EDGE = 200;
const MAX_USER_ATTACHMENT = 50 * 1024 * 1024;
const MAX_MAIL_ATTACHMENT = 25 * 1024 * 1024;

const IMAGES = 'png jpg jpeg gif webp svg bmp ico avif'.split(' ');
const DOCUMENTS = 'pdf docx xlsx pptx doc xls ppt txt md rtf'.split(' ');
const CODE = 'js ts tsx jsx py json css html xml yaml yml sh sql go rs rb php java c cpp h swift kt'.split(' ');

const DATA_URL_TYPES = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['gif', 'image/gif'],
  ['webp', 'image/webp'],
  ['svg', 'image/svg+xml'],
  ['bmp', 'image/bmp'],
  ['ico', 'image/x-icon'],
  ['avif', 'image/avif'],
]);

/** Files that windows show, attach or look for. */
export function registerFilesHandlers(server: RpcServer, deps: Pick<HandlerDeps, 'platform' | 'windowManager'>): void {
  const { logger } = deps.platform;
  const guard = (context: RpcRequestContext, path: string) =>
    validateFilePath(path, getWorkspaceAllowedDirs(getCallerWorkspaceId(context, deps)));

  /** Runs a guarded read and says what failed. */
  const read = async <T>(
    { context, path, what }: { context: RpcRequestContext; path: string; what: string },
    convert: (content: Buffer, realPath: string) => T | Promise<T>,
  ): Promise<T> => {
    try {
      const realPath = guard(context, path);
      const stats = await stat(realPath);
      // Reading a pipe that nobody writes to never ends, and keeps the server from ending.
      if (!stats.isFile()) throw new Error('Not a file');
      return await convert(await readFile(realPath), realPath);
    } catch (error) {
      // Windows ask for files that may be gone.
      const log = hasErrorCode(error, 'ENOENT') ? logger.debug : logger.error;
      log(`Failed to read ${what} ${path}:`, messageOf(error));
      throw new Error(`Failed to read ${what}: ${messageOf(error)}`, { cause: error });
    }
  };

  server.handle('file:read', (context, path) =>
    read({ context, path, what: 'file' }, (content) => content.toString('utf8')),
  );
  server.handle('file:readDataUrl', (context, path) =>
    read({ context, path, what: 'file as data URL' }, (content, realPath) => {
      const extension = realPath.slice(realPath.lastIndexOf('.') + 1).toLowerCase();
      return toDataUrl(DATA_URL_TYPES.get(extension) ?? 'application/octet-stream', content);
    }),
  );
  server.handle('file:readPreviewDataUrl', (context, path, edge) =>
    read({ context, path, what: 'file preview' }, async (content) =>
      toDataUrl('image/png', await createThumbnail(content, toPreviewEdge(edge))),
    ),
  );
  server.handle('file:readBinary', (context, path) =>
    read({ context, path, what: 'file as binary' }, (content) => content),
  );

  server.handle('file:openDialog', async ({ clientId }) => {
    const { canceled, filePaths } = await requestClientOpenFileDialog(server, clientId, {
      properties: ['openFile', 'multiSelections'],
      filters: [
        { name: t('fileDialog.allFiles'), extensions: ['*'] },
        { name: t('fileDialog.images'), extensions: IMAGES },
        { name: t('fileDialog.documents'), extensions: DOCUMENTS },
        { name: t('fileDialog.code'), extensions: CODE },
      ],
    });
    return canceled ? [] : filePaths;
  });

  /** An attachment that can't be read is none. */
  const readAttachment = async (getPath: () => Promise<string | undefined>): Promise<FileAttachment | null> => {
    try {
      const path = await getPath();
      const attachment = path && readFileAttachment(path);
      return attachment ? await withThumbnail(attachment) : null;
    } catch (error) {
      logger.error('Failed to read an attachment:', messageOf(error));
      return null;
    }
  };
  server.handle('file:readAttachment', (context, path) => readAttachment(async () => guard(context, path)));
  // The user picked these files on this machine, so they may lie anywhere.
  server.handle('file:readUserAttachment', (_context, path) =>
    readAttachment(async () => {
      const size = await getUserFileSize(path);
      if (size !== undefined && size > MAX_USER_ATTACHMENT) {
        logger.warn(`[readUserAttachment] file exceeds ${MAX_USER_ATTACHMENT} bytes, skipping: ${path}`);
        return undefined;
      }
      return size === undefined ? undefined : path;
    }),
  );
  server.handle('file:readUserAttachmentBytes', async (_context, path) => {
    const size = await getUserFileSize(path);
    if (size === undefined) return null;
    if (size > MAX_MAIL_ATTACHMENT) throw new Error('邮件附件不能超过 25MB');
    const content = await readFile(path);
    return { name: basename(path), size: content.length, base64: content.toString('base64') };
  });

  server.handle('file:storeAttachment', async (context, sessionId, attachment) => {
    try {
      const workspaceId = getCallerWorkspaceId(context, deps);
      if (!workspaceId) throw new Error('Cannot determine workspace for attachment storage');
      const workspace = getWorkspaceByNameOrId(workspaceId);
      if (!workspace) throw new Error(`Workspace not found: ${workspaceId}`);
      return await storeAttachment(workspace.rootPath, sessionId, attachment, logger);
    } catch (error) {
      logger.error('storeAttachment error:', messageOf(error));
      throw new Error(`Failed to store attachment: ${messageOf(error)}`, { cause: error });
    }
  });
  server.handle('file:generateThumbnail', async (_context, base64) => {
    const thumbnail = await resizeIconBuffer(Buffer.from(base64, 'base64'), THUMBNAIL_EDGE);
    return thumbnail?.toString('base64') ?? null;
  });

  server.handle('fs:search', (_context, basePath, query) => searchFiles(basePath, query));
  server.handle('fs:listDirectory', (_context, path) => listDirectory(path));
}

async function withThumbnail(attachment: FileAttachment): Promise<FileAttachment> {
  if (attachment.type !== 'image' || !attachment.base64) return attachment;
  const thumbnail = await resizeIconBuffer(Buffer.from(attachment.base64, 'base64'), THUMBNAIL_EDGE);
  return thumbnail ? { ...attachment, thumbnailBase64: thumbnail.toString('base64') } : attachment;
}

/** Undefined for what is no file. */
async function getUserFileSize(path: unknown): Promise<number | undefined> {
  if (typeof path !== 'string' || !isAbsolute(path)) return undefined;
  const stats = await stat(path).catch(() => undefined);
  return stats?.isFile() ? stats.size : undefined;
}

function toPreviewEdge(edge: unknown): number {
  if (typeof edge !== 'number' || !Number.isFinite(edge)) return 64;
  return Math.min(256, Math.max(16, Math.floor(edge)));
}
