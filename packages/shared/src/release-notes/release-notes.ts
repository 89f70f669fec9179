/*
 * Serves the release notes that ship with the app as a version number, a short list and one
 * Markdown text. The notes are read once into a module-level map, which the copy to disk and both
 * readers share, so neither reader needs `initializeReleaseNotes` to have run.
 */
import { join } from 'node:path';
import { CONFIG_DIR } from '../config/paths.ts';
import { readTexts, writeTexts } from '../utils/bundled-texts.ts';
import { debug } from '../utils/debug.ts';
import { getBundledAssetsDir } from '../utils/paths.ts';

export interface ReleaseNote {
  version: string;
  /** Markdown. */
  content: string;
}

const RELEASE_NOTES_DIR = join(CONFIG_DIR, 'release-notes');
const RELEASE_NOTE_FILENAME = /^\d+\.\d+\.\d+\.md$/;
const MAX_DISPLAY_NOTES = 10;

let bundledNotes: Map<string, string> | undefined;
let isSynced = false;

/** The shipped notes, by file name. */
function getBundledReleaseNotes(): Map<string, string> {
  const folder = getBundledAssetsDir('release-notes') ?? RELEASE_NOTES_DIR;
  // An assignment only on first use: files that change later are not seen until the process
  // restarts.
  bundledNotes ??= readTexts(folder, 'release-notes', (name) => RELEASE_NOTE_FILENAME.test(name));
  return bundledNotes;
}

/** Copies the notes into the configuration directory, once per process. */
export function initializeReleaseNotes(): void {
  if (isSynced) return;
  // Set before the write, so even a write that throws is not tried again in this process.
  isSynced = true;
  writeTexts(RELEASE_NOTES_DIR, getBundledReleaseNotes());
  debug(`[release-notes] Synced ${getBundledReleaseNotes().size} release notes`);
}

/** The ten newest notes, newest first. */
function getReleaseNotesList(): ReleaseNote[] {
  // Numeric comparison puts 0.10.0 above 0.9.0, which plain text order would reverse.
  return [...getBundledReleaseNotes()]
    .map(([name, content]) => ({ version: name.slice(0, -'.md'.length), content }))
    .sort((a, b) => b.version.localeCompare(a.version, 'en', { numeric: true }))
    .slice(0, MAX_DISPLAY_NOTES);
}

export function getLatestReleaseVersion(): string | undefined {
  return getReleaseNotesList()[0]?.version;
}

/** The newest notes as one Markdown text. */
export function getCombinedReleaseNotes(): string {
  // A note that opens with "## Fixes" still gets the version heading, because only "# " counts as
  // a title.
  const withHeading = ({ version, content }: ReleaseNote) =>
    content.trimStart().startsWith('# ') ? content : `# v${version}\n\n${content}`;
  return getReleaseNotesList().map(withHeading).join('\n\n---\n\n');
}
