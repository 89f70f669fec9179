/*
 * Lets the user choose files or folders to open, or a path to save to. Both exported functions
 * turn their spec into one `FileQuestion` and hand it to `ask`, which tries the desktop portal,
 * then zenity, then a dialog drawn in the parent window's page. Between these steps null means
 * that the dialog could not be shown and the next one gets its turn, while an empty list is a
 * cancelled dialog and ends the search.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, statSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, extname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { t } from '@orvik/shared/i18n/t';
import type { OpenFileDialogResult, OpenFileDialogSpec } from '@orvik/shared/protocol/capabilities';
import type { BrowserWindow } from './browser-window.ts';
import { type BusObject, type SessionBus, unwrap, type Variant } from './session-bus.ts';
import type { SaveFileDialogSpec } from './shell-host.ts';
import { runZenity } from './zenity.ts';

const PORTAL = 'org.freedesktop.portal.Desktop';
const FILE_CHOOSER: BusObject = {
  destination: PORTAL,
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.FileChooser',
};

/** What is to be chosen, whoever draws the dialog. */
interface FileQuestion {
  title: string;
  /** Start folder. */
  folder: string;
  /** Suggested name; only when a file is to be saved. */
  saveName?: string | undefined;
  wantsFolder: boolean;
  several: boolean;
  /**
   * Extensions stand without their dot, and `*` is any file. An empty list filters nothing.
   */
  filters: NonNullable<OpenFileDialogSpec['filters']>;
}

export async function showOpenDialog(
  bus: SessionBus | null,
  parent: BrowserWindow | null,
  { title, defaultPath, filters = [], properties = [] }: OpenFileDialogSpec,
): Promise<OpenFileDialogResult> {
  const wantsFolder = properties.includes('openDirectory');
  // An empty title gets the default too, hence `||` below and not `??`.
  const filePaths = await ask(bus, parent, {
    title: title || t(wantsFolder ? 'fileDialog.openFolderTitle' : 'common.open'),
    folder: existingFolder(defaultPath),
    wantsFolder,
    several: properties.includes('multiSelections'),
    filters,
  });
  return { canceled: filePaths.length === 0, filePaths };
}

export async function showSaveDialog(
  bus: SessionBus | null,
  parent: BrowserWindow | null,
  { title, defaultPath, filters = [] }: SaveFileDialogSpec,
): Promise<string | null> {
  // For `/data/reports/may.pdf` the dialog starts in `/data/reports` and suggests `may.pdf`. If
  // `reports` is missing it starts in `/data`, with the same name.
  const [path] = await ask(bus, parent, {
    title: title || t('common.save'),
    folder: existingFolder(dirname(defaultPath)),
    saveName: basename(defaultPath),
    wantsFolder: false,
    several: false,
    filters,
  });
  return path ?? null;
}

/** The desktop's own dialog, else a small program's, else one in the page. Empty when cancelled. */
async function ask(bus: SessionBus | null, parent: BrowserWindow | null, question: FileQuestion): Promise<string[]> {
  if (bus && (await bus.hasService(PORTAL))) {
    const answer = await askPortal(bus, question);
    // An empty list is truthy, so a cancelled portal dialog returns here and no second dialog
    // opens.
    if (answer) return answer;
  }
  const paths = await askZenity(question);
  if (paths) return paths;
  // Without a window to draw in, the answer is the same as a cancelled one.
  return parent ? askInPage(parent, question) : [];
}

/** Null when the portal has no file chooser. */
async function askPortal(bus: SessionBus, question: FileQuestion): Promise<string[] | null> {
  const { title, folder, saveName, wantsFolder, several, filters } = question;
  // The token becomes the last part of an object path, where D-Bus allows letters, digits and
  // underscores but no dashes.
  const token = `orvik_${randomUUID().replaceAll('-', '')}`;
  // The portal builds the request's path from the caller's bus name and the token, so it is known
  // beforehand: `:1.42` becomes `1_42`.
  const request: BusObject = {
    destination: PORTAL,
    path: `/org/freedesktop/portal/desktop/request/${bus.name.slice(1).replaceAll('.', '_')}/${token}`,
    interface: 'org.freedesktop.portal.Request',
  };
  const { promise, resolve: answer } = Promise.withResolvers<string[]>();
  // Listens before the call is made; otherwise a quick response could be missed and the promise
  // would never settle.
  const stop = await bus.onSignal(request, 'Response', (code, results) => {
    answer(code === 0 ? readUris(results).map((uri) => fileURLToPath(uri)) : []);
  });
  // The folder goes as bytes with a closing zero, since a path need not be valid text.
  const options: [string, Variant][] = [
    ['handle_token', ['s', token]],
    ['modal', ['b', true]],
    ['current_folder', ['ay', Buffer.from(`${folder}\0`)]],
  ];
  if (saveName !== undefined) options.push(['current_name', ['s', saveName]]);
  else options.push(['multiple', ['b', several]], ['directory', ['b', wantsFolder]]);
  if (filters.length > 0) {
    // The 0 marks a glob pattern: `pdf` becomes [0, '*.pdf'].
    const globs = filters.map(({ name, extensions }) => [name, extensions.map((extension) => [0, toGlob(extension)])]);
    options.push(['filters', ['a(sa(us))', globs]]);
  }
  try {
    await bus.call(FILE_CHOOSER, saveName === undefined ? 'OpenFile' : 'SaveFile', 'ssa{sv}', ['', title, options]);
    // The `await` is needed: with a bare return, `finally` would remove the listener before the
    // user has answered.
    return await promise;
  } catch {
    return null;
  } finally {
    stop();
  }
}

/**
 * Looks for the `uris` pair among key and value pairs. Any other shape gives an empty list, which
 * counts as cancelled.
 */
function readUris(results: unknown): string[] {
  const entries: unknown[] = Array.isArray(results) ? results : [];
  const uris = entries.find((entry) => Array.isArray(entry) && entry[0] === 'uris');
  const value = Array.isArray(uris) ? unwrap(uris[1]) : [];
  return Array.isArray(value) ? value.filter((uri) => typeof uri === 'string') : [];
}

/** Null without the program. */
async function askZenity(question: FileQuestion): Promise<string[] | null> {
  const { title, folder, saveName, wantsFolder, several, filters } = question;
  // `join` with `/` leaves a slash at the end, so `/data/reports/` is opened as a folder and not
  // preselected in `/data`.
  const output = await runZenity([
    '--file-selection',
    `--title=${title}`,
    `--filename=${join(folder, saveName ?? '/')}`,
    '--separator=\n',
    ...(saveName === undefined ? [] : ['--save', '--confirm-overwrite']),
    ...(wantsFolder ? ['--directory'] : []),
    ...(several ? ['--multiple'] : []),
    ...filters.map(({ name, extensions }) => `--file-filter=${name} | ${extensions.map(toGlob).join(' ')}`),
  ]);
  // Null output stays null and sends `ask` on to the page; empty output becomes an empty list.
  return output?.split('\n').filter((path) => path !== '') ?? null;
}

/** One dialog for each folder that the user looks into. */
async function askInPage(parent: BrowserWindow, question: FileQuestion): Promise<string[]> {
  const { title, wantsFolder, several, saveName, filters } = question;
  let { folder } = question;
  for (;;) {
    const answer = await parent.showDialog('showFolder', {
      title,
      path: folder,
      parent: dirname(folder) === folder ? null : dirname(folder),
      entries: await listFolder(folder, wantsFolder, filters),
      wantsFolder,
      several,
      saveName,
      texts: {
        path: t('fileDialog.path'),
        name: t('fileDialog.name'),
        cancel: t('common.cancel'),
        choose: saveName === undefined ? t('fileDialog.choose') : t('common.save'),
      },
    });
    const { folder: next, isChosen, paths, name } = readAnswer(answer);
    if (next !== undefined) {
      // A typed path may be relative to the folder shown. If `old/x` is chosen in `/data` and only
      // `old` exists, the dialog opens again in `/data/old` instead of returning a folder that
      // isn't there.
      const typed = resolve(folder, next);
      folder = existingFolder(typed);
      if (isChosen && folder === typed) return [folder];
    } else if (paths) return paths;
    else if (name === undefined) return [];
    else if (await mayWrite(parent, join(folder, basename(name)))) return [join(folder, basename(name))];
  }
}

function readAnswer(answer: unknown): { folder?: string; isChosen?: boolean; paths?: string[]; name?: string } {
  // The shell's own script in the page gave it; nothing when the dialog was dismissed.
  return typeof answer === 'object' && answer !== null ? answer : {};
}

async function mayWrite(parent: BrowserWindow, path: string): Promise<boolean> {
  if (!existsSync(path)) return true;
  const answer = await parent.showDialog('showMessageBox', {
    type: 'warning',
    buttons: [t('common.cancel'), t('fileDialog.replace')],
    defaultId: 0,
    cancelId: 0,
    message: t('fileDialog.replaceQuestion', { name: basename(path) }),
  });
  // Only the second button allows replacing; a dismissed question counts as no, and the folder is
  // shown again.
  return answer === 1;
}

async function listFolder(
  folder: string,
  onlyFolders: boolean,
  filters: FileQuestion['filters'],
): Promise<{ name: string; path: string; isFolder: boolean }[]> {
  // The extensions of all filters are merged, and case is ignored on both sides: `PDF` also admits
  // `a.pdf`.
  const extensions = filters.flatMap((filter) => filter.extensions.map((extension) => extension.toLowerCase()));
  // One that can't be read shows nothing, and the way back.
  const names = (await readdir(folder).catch(() => [])).filter((name) => !name.startsWith('.'));
  const entries = await Promise.all(
    names.map(async (name) => {
      const path = join(folder, name);
      // A link that leads nowhere is shown as a file.
      const isFolder = await stat(path).then(
        (stats) => stats.isDirectory(),
        () => false,
      );
      return { name, path, isFolder };
    }),
  );
  const fits = (name: string) =>
    extensions.length === 0 || extensions.includes('*') || extensions.includes(extname(name).slice(1).toLowerCase());
  // Folders stay whatever the filters say, or the user could not walk through them. They come
  // first, then names in alphabetical order.
  return entries
    .filter(({ name, isFolder }) => isFolder || (!onlyFolders && fits(name)))
    .sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || a.name.localeCompare(b.name));
}

/** The path itself or the nearest folder above it that is there; the home folder without one. */
function existingFolder(path: string | undefined): string {
  let folder = path ? resolve(path) : homedir();
  // Ends at the root, which is its own parent. The path of a file gives the folder that holds it.
  while (!statSync(folder, { throwIfNoEntry: false })?.isDirectory() && dirname(folder) !== folder)
    folder = dirname(folder);
  return folder;
}

function toGlob(extension: string): string {
  // `*.*` would leave out names without a dot.
  return extension === '*' ? '*' : `*.${extension}`;
}
