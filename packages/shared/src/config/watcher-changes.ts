/*
 * Turns the path of a changed configuration file into the work that the change calls for. The find
 * functions only look at the name and return a handler with a key for grouping, or undefined if
 * the path is of no interest. Running the handler with the watched state reloads the data, drops
 * stale caches where needed and reports to the callbacks through tell. The state also remembers
 * the known folders, themes and connections, so that additions, removals and real changes can be
 * told from mere file events.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { permissionsConfigCache } from '../agent/permissions-merge.ts';
import { AUTOMATIONS_CONFIG_FILE } from '../ports/automations.ts';
import type { Ports } from '../ports/ports.ts';
import { readSessionHeader } from '../sessions/jsonl.ts';
import { downloadStatusIcon, statusNeedsIconDownload } from '../statuses/icons.ts';
import { loadStatusConfig } from '../statuses/storage.ts';
import { debug } from '../utils/debug.ts';
import { readJsonObject } from '../utils/files.ts';
import { getWorkspaceSessionsPath } from '../workspaces/paths.ts';
import { joinQuenlowManagedPath } from './paths.ts';
import {
  getAppThemesDir,
  getPreferencesPath,
  loadAppTheme,
  loadPresetTheme,
  loadPresetThemes,
  loadStoredConfig,
} from './storage.ts';
import type { ValidationResult } from './validation-types.ts';
import { listFolders } from './validators/report.ts';
import { validateConfig, validatePreferences, validateSource } from './validators.ts';
import type { ConfigWatcherCallbacks } from './watcher-types.ts';

/**
 * One such object is shared by the handlers of a workspace. Readonly covers only the references:
 * the three sets are changed in place, and lastConnections is reassigned, so handlers must work on
 * this object and not on a copy of its values.
 */
export interface WatchedState {
  readonly workspaceId: string;
  readonly workspaceDir: string;
  readonly sourcesDir: string;
  readonly skillsDir: string;
  readonly callbacks: ConfigWatcherCallbacks;
  readonly ports: Pick<Ports, 'sources' | 'skills' | 'pages'>;
  /** Calls a listener, or starts background work, whose failure must stop nothing else. `file` names the change. */
  readonly tell: (file: string, listener: () => void | Promise<void>) => void;
  /**
   * These sets hold what was last seen on disk. A removal can be reported only for a name that is
   * in them.
   */
  readonly knownSources: Set<string>;
  readonly knownSkills: Set<string>;
  readonly knownThemes: Set<string>;
  /** JSON text of the list of connections as it was last reported; "" without a configuration. */
  lastConnections: string;
}

/** What to do about a changed path. */
export interface ChangeHandler {
  /** Changes with the same key are handled together. */
  key: string;
  /** Names the change when it fails. */
  file: string;
  /**
   * Receives the state only when it runs, so finding a handler needs nothing but a path.
   */
  handle: (state: WatchedState) => void;
  delay?: number;
}

/** There a session file is replaced in several steps. */
const SESSION_DELAY_MS = process.platform === 'win32' ? 300 : undefined;

/**
 * Handles files that belong to the application and not to a workspace. Other names give undefined.
 */
export function findAppChange(name: string): ChangeHandler | undefined {
  switch (name) {
    case 'config.json':
      return { key: name, file: name, handle: handleConfigChange };
    case 'preferences.json':
      return { key: name, file: name, handle: handlePreferencesChange };
    case 'theme.json':
      return { key: 'app-theme', file: name, handle: handleAppThemeChange };
  }
  return undefined;
}

export function findThemeChange(name: string): ChangeHandler | undefined {
  if (!name.endsWith('.json')) return undefined;
  const id = name.replace('.json', '');
  // For "nord.json" the ID is "nord", the key "preset-theme:nord" and the file "themes/nord.json".
  // With the ID in the key, changes to two themes are handled separately.
  return { key: `preset-theme:${id}`, file: `themes/${name}`, handle: (state) => handlePresetThemeChange(state, id) };
}

export function findPermissionsChange(name: string): ChangeHandler | undefined {
  if (name !== 'default.json') return undefined;
  return { key: 'default-permissions', file: 'permissions/default.json', handle: handleDefaultPermissionsChange };
}

/** @param path relative to the workspace, with "/" */
export function findWorkspaceChange(path: string): ChangeHandler | undefined {
  // "sources/github/config.json" gives "sources", "github" and "config.json". Anything deeper is
  // dropped, so the handlers see at most three levels.
  const [folder, name, file] = path.split('/');
  // With no second part, the path is an entry of the workspace root. Only two files matter there;
  // a bare folder name such as "sources" gives undefined.
  if (!name) {
    if (path === 'permissions.json') return { key: path, file: path, handle: handleWorkspacePermissionsChange };
    if (path === AUTOMATIONS_CONFIG_FILE) return { key: path, file: path, handle: handleAutomationsConfigChange };
    return undefined;
  }
  switch (folder) {
    case 'sources':
      return findSourceChange(path, name, file);
    case 'skills':
      return findSkillChange(path, name, file);
    case 'pages':
      // Both a page folder and its page.json lead to the same key, because any change reloads the
      // complete list.
      if (file !== undefined && file !== 'page.json') return undefined;
      return { key: 'pages', file: 'pages/', handle: handlePagesChange };
    case 'sessions':
      if (file !== 'session.jsonl') return undefined;
      // The key holds the session name, so sessions do not hold up or swallow one another. Where
      // SESSION_DELAY_MS is undefined, the spread adds nothing and the handler has no delay
      // property at all.
      return {
        key: `session:${name}`,
        file: path,
        handle: (state) => handleSessionChange(state, name),
        ...(SESSION_DELAY_MS && { delay: SESSION_DELAY_MS }),
      };
    case 'statuses':
      if (name === 'config.json') return { key: 'statuses', file: path, handle: handleStatusConfigChange };
      if (name !== 'icons' || !file) return undefined;
      return { key: `status-icon:${file}`, file: path, handle: (state) => handleStatusIconChange(state, file) };
    case 'labels':
      return name === 'config.json' ? { key: 'labels', file: path, handle: handleLabelConfigChange } : undefined;
  }
  return undefined;
}

function findSourceChange(path: string, slug: string, file: string | undefined): ChangeHandler | undefined {
  switch (file) {
    // The path ends at the entry below "sources", so a folder may have come or gone. The key has
    // no slug: several such events end in one comparison of the whole directory.
    case undefined:
      return { key: 'sources', file: 'sources/', handle: handleSourcesDirChange };
    case 'config.json':
      // The kind of file is part of the key. Without it, a change to the guide and one to the
      // configuration of the same source would be handled as one, and a report would be lost.
      return { key: `source-config:${slug}`, file: path, handle: (state) => handleSourceConfigChange(state, slug) };
    case 'guide.md':
      return { key: `source-guide:${slug}`, file: path, handle: (state) => handleSourceGuideChange(state, slug) };
    case 'permissions.json':
      return {
        key: `source-permissions:${slug}`,
        file: path,
        handle: (state) => handleSourcePermissionsChange(state, slug),
      };
  }
  return undefined;
}

function findSkillChange(path: string, slug: string, file: string | undefined): ChangeHandler | undefined {
  if (file === undefined) return { key: 'skills', file: 'skills/', handle: handleSkillsDirChange };
  // Icon names match in any case, so "Icon.JPEG" counts, while SKILL.md must be spelt exactly so.
  // Icon and text have separate keys but run the same handler.
  const isIcon = /^icon\.(svg|png|jpe?g)$/i.test(file);
  if (file !== 'SKILL.md' && !isIcon) return undefined;
  const key = isIcon ? `skill-icon:${slug}` : `skill:${slug}`;
  return { key, file: path, handle: (state) => handleSkillChange(state, slug) };
}

function handleConfigChange(state: WatchedState): void {
  const { callbacks, tell } = state;
  const file = 'config.json';
  if (!mayLoad(state, file, validateConfig())) return;
  const config = loadStoredConfig();
  // The file has just passed validation, so a failed load here is unexpected. Throwing ends the
  // handler before any callback sees a missing configuration.
  if (!config) throw new Error('Failed to load config');
  tell(file, () => callbacks.onConfigChange?.(config));
  const connections = config.llmConnections ?? [];
  // Compares the JSON text, so a new order of connections or of their keys counts as a change too.
  // A missing list is treated as empty and becomes "[]".
  const text = JSON.stringify(connections);
  if (text === state.lastConnections) return;
  // Stored before the callback runs: a listener that fails is not told of the same list again at
  // the next change. The assignment has to go to the state itself, which is why the state is not
  // fully destructured above.
  state.lastConnections = text;
  tell(file, () => callbacks.onLlmConnectionsChange?.(connections));
}

function handlePreferencesChange(state: WatchedState): void {
  const file = 'preferences.json';
  if (!mayLoad(state, file, validatePreferences())) return;
  const preferences = readJsonObject(getPreferencesPath());
  // If the file no longer yields an object when it is read again, nothing is reported.
  if (preferences) state.tell(file, () => state.callbacks.onPreferencesChange?.(preferences));
}

/**
 * There is no validation step here; the callback gets whatever loadAppTheme returns.
 */
function handleAppThemeChange({ callbacks, tell }: WatchedState): void {
  const theme = loadAppTheme();
  tell('theme.json', () => callbacks.onAppThemeChange?.(theme));
}

function handlePresetThemeChange({ callbacks, tell, knownThemes }: WatchedState, id: string): void {
  const file = `themes/${id}.json`;
  const exists = existsSync(join(getAppThemesDir(), `${id}.json`));
  // Set.delete returns true only if the ID was known. A theme that is gone and was never known,
  // such as a file created and removed again between two checks, ends here without a report. A
  // known one is forgotten and reported below with null.
  if (!exists && !knownThemes.delete(id)) return;
  if (exists) knownThemes.add(id);
  const theme = exists ? loadPresetTheme(id) : null;
  tell(file, () => callbacks.onPresetThemeChange?.(id, theme));
  // The list is reported after the single theme, for additions, edits and removals alike.
  const themes = loadPresetThemes();
  tell(file, () => callbacks.onPresetThemesListChange?.(themes));
}

function handleDefaultPermissionsChange({ callbacks, tell }: WatchedState): void {
  // The cache must be emptied before the callback, or a listener that reads the permissions at
  // once could still get the old ones. The two handlers below keep the same order for their own
  // scope.
  permissionsConfigCache.invalidateDefaults();
  tell('permissions/default.json', () => callbacks.onDefaultPermissionsChange?.());
}

function handleWorkspacePermissionsChange({ callbacks, tell, workspaceDir, workspaceId }: WatchedState): void {
  permissionsConfigCache.invalidateWorkspace(workspaceDir);
  tell('permissions.json', () => callbacks.onWorkspacePermissionsChange?.(workspaceId));
}

function handleSourcePermissionsChange({ callbacks, tell, workspaceDir }: WatchedState, slug: string): void {
  // Drops only the entry of this source; the cached permissions of other sources stay.
  permissionsConfigCache.invalidateSource(workspaceDir, slug);
  tell(`sources/${slug}/permissions.json`, () => callbacks.onSourcePermissionsChange?.(slug));
}

function handleSourcesDirChange({ callbacks, tell, ports, ...state }: WatchedState): void {
  // The rest object is a shallow copy, but knownSources in it is still the shared set, so the
  // update lasts beyond this call.
  const { added, removed } = updateInventory(state.sourcesDir, state.knownSources);
  for (const slug of added) {
    // One without a usable configuration is reported when that is written.
    const source = ports.sources.loadSource(state.workspaceDir, slug);
    if (source) tell('sources/', () => callbacks.onSourceChange?.(slug, source));
  }
  // A null source tells the listener that the folder is gone.
  for (const slug of removed) tell('sources/', () => callbacks.onSourceChange?.(slug, null));
  // A deleted sources directory is reported as an empty list, without asking the port to load from
  // it.
  const sources = existsSync(state.sourcesDir) ? ports.sources.loadWorkspaceSources(state.workspaceDir) : [];
  tell('sources/', () => callbacks.onSourcesListChange?.(sources));
}

function handleSourceConfigChange(state: WatchedState, slug: string): void {
  const { callbacks, tell, ports, workspaceDir } = state;
  const file = `sources/${slug}/config.json`;
  // An invalid configuration stops here, so listeners keep the last source they were given and
  // learn of the fault through onValidationError.
  if (!mayLoad(state, file, validateSource(workspaceDir, slug))) return;
  const source = ports.sources.loadSource(workspaceDir, slug);
  const icon = source?.config.icon;
  if (source && icon && ports.sources.sourceNeedsIconDownload(workspaceDir, slug, source.config)) {
    // The download runs in the background, and the source is reported below without waiting for
    // it. If an icon arrives, the source is loaded afresh and reported a second time; otherwise
    // the first report stands.
    tell(file, async () => {
      if (!(await ports.sources.downloadSourceIcon(workspaceDir, slug, icon))) return;
      await callbacks.onSourceChange?.(slug, ports.sources.loadSource(workspaceDir, slug));
    });
  }
  tell(file, () => callbacks.onSourceChange?.(slug, source));
}

function handleSourceGuideChange({ callbacks, tell, ports, workspaceDir }: WatchedState, slug: string): void {
  const file = `sources/${slug}/guide.md`;
  const guide = ports.sources.loadSourceGuide(workspaceDir, slug);
  // A guide that is missing or empty is not reported as such, but the source is still passed on
  // below if it can be loaded.
  if (guide) tell(file, () => callbacks.onSourceGuideChange?.(slug, guide));
  const source = ports.sources.loadSource(workspaceDir, slug);
  if (source) tell(file, () => callbacks.onSourceChange?.(slug, source));
}

function handleSkillsDirChange({ callbacks, tell, ports, ...state }: WatchedState): void {
  const { added, removed } = updateInventory(state.skillsDir, state.knownSkills);
  for (const slug of added) {
    const skill = ports.skills.loadSkill(state.workspaceDir, slug);
    // A new folder whose skill cannot be loaded yet is skipped. It is already in the known set, so
    // its later report comes from handleSkillChange, once SKILL.md is written.
    if (skill) tell('skills/', () => callbacks.onSkillChange?.(slug, skill));
  }
  for (const slug of removed) tell('skills/', () => callbacks.onSkillChange?.(slug, null));
  // Must come before loadAllSkills, which could otherwise answer with the list from before the
  // change.
  ports.skills.invalidateSkillsCache();
  const skills = existsSync(state.skillsDir) ? ports.skills.loadAllSkills(state.workspaceDir) : [];
  tell('skills/', () => callbacks.onSkillsListChange?.(skills));
}

function handleSkillChange({ callbacks, tell, ports, workspaceDir }: WatchedState, slug: string): void {
  const file = `skills/${slug}/SKILL.md`;
  const skill = ports.skills.loadSkill(workspaceDir, slug);
  // Reported even when no skill could be loaded, so that the listener learns of a deleted or
  // unreadable SKILL.md. The icon download follows and leads to a second report only if it
  // succeeds.
  tell(file, () => callbacks.onSkillChange?.(slug, skill));
  const icon = skill?.metadata.icon;
  if (!skill || !icon || !ports.skills.skillNeedsIconDownload(skill)) return;
  tell(file, async () => {
    if (!(await ports.skills.downloadSkillIcon(skill.path, icon))) return;
    await callbacks.onSkillChange?.(slug, ports.skills.loadSkill(workspaceDir, slug));
  });
}

function handlePagesChange({ callbacks, tell, ports, workspaceDir }: WatchedState): void {
  // Without a listener, the pages are not read from disk at all.
  if (!callbacks.onPagesListChange) return;
  const pages = ports.pages.loadWorkspacePages(workspaceDir);
  debug(`[ConfigWatcher] Reloaded ${pages.length} pages`);
  tell('pages/', () => callbacks.onPagesListChange?.(pages));
}

function handleSessionChange({ callbacks, tell, workspaceDir }: WatchedState, sessionId: string): void {
  const path = joinQuenlowManagedPath(getWorkspaceSessionsPath(workspaceDir), sessionId, 'session.jsonl');
  // A session file that has been deleted, or whose header cannot be read, leads to no report. Only
  // the header is read here, not the whole session.
  const header = existsSync(path) ? readSessionHeader(path) : null;
  if (header) tell(`sessions/${sessionId}`, () => callbacks.onSessionMetadataChange?.(sessionId, header));
}

function handleStatusConfigChange({ callbacks, tell, workspaceDir, workspaceId }: WatchedState): void {
  const file = 'statuses/config.json';
  for (const status of loadStatusConfig(workspaceDir).statuses) {
    const { id, icon } = status;
    if (!icon || !statusNeedsIconDownload(workspaceDir, status)) continue;
    // Each status downloads its icon on its own, and each success reports the configuration again.
    // With three icons that all arrive, the listener is called four times: once at the end of this
    // handler and three times from the downloads.
    tell(file, async () => {
      if (await downloadStatusIcon(workspaceDir, id, icon)) await callbacks.onStatusConfigChange?.(workspaceId);
    });
  }
  tell(file, () => callbacks.onStatusConfigChange?.(workspaceId));
}

function handleStatusIconChange({ callbacks, tell, workspaceId }: WatchedState, fileName: string): void {
  // Passes on only the workspace and the file name; the icon itself is not read here. The two
  // handlers below likewise leave loading to the listener.
  tell(`statuses/icons/${fileName}`, () => callbacks.onStatusIconChange?.(workspaceId, fileName));
}

function handleLabelConfigChange({ callbacks, tell, workspaceId }: WatchedState): void {
  tell('labels/config.json', () => callbacks.onLabelConfigChange?.(workspaceId));
}

function handleAutomationsConfigChange({ callbacks, tell, workspaceId }: WatchedState): void {
  tell(AUTOMATIONS_CONFIG_FILE, () => callbacks.onAutomationsConfigChange?.(workspaceId));
}

/** An invalid file is reported as such and not loaded. */
function mayLoad({ callbacks, tell }: WatchedState, file: string, report: ValidationResult): boolean {
  // Only an invalid report reaches the callback; one that is valid but holds warnings is not
  // passed on.
  if (!report.valid) tell(file, () => callbacks.onValidationError?.(file, report));
  return report.valid;
}

/** Brings the set of known folders up to date. */
function updateInventory(folder: string, known: Set<string>): { added: string[]; removed: string[] } {
  // A directory that does not exist counts as empty, so all known names are then reported as
  // removed.
  const current = existsSync(folder) ? listFolders(folder) : [];
  // With a and b known and b and c on disk, added is [c], removed is [a], and the set ends up as b
  // and c. It is changed in place because the watched state owns it, and a second call without a
  // change on disk returns two empty lists.
  const added = current.filter((name) => !known.has(name));
  const removed = [...known].filter((name) => !current.includes(name));
  for (const name of added) known.add(name);
  for (const name of removed) known.delete(name);
  return { added, removed };
}
