/*
 * Watches workspace folders, tells windows and automations what changed there, and merges outside
 * edits of session files into the sessions in memory. Watchers and automation systems are kept on
 * the core by folder, and the callbacks look the latter up at each event. A report of a session's
 * header is compared with the last one and with memory to find what another writer changed. Such
 * edits are applied at once, or held on the session while a turn runs or shortly after a write of
 * our own; whoever ends the wait passes them to applyExternalSessionMetadata.
 */
import { createConfigWatcher } from '@orvik/shared/config/watcher';
import type { ConfigWatcherCallbacks } from '@orvik/shared/config/watcher-types';
import type { AutomationSystem } from '@orvik/shared/ports/automations';
import { getHeaderMetadataSignature } from '@orvik/shared/sessions/header-metadata';
import { copySessionField } from '@orvik/shared/sessions/jsonl';
import { sessionPersistenceQueue } from '@orvik/shared/sessions/persistence-queue';
import type { SessionHeader } from '@orvik/shared/sessions/types';
import { FALLBACK_STATUS_ID } from '@orvik/shared/statuses/storage';
import {
  broadcastAppThemeChanged,
  broadcastAutomationsChanged,
  broadcastDefaultPermissionsChanged,
  broadcastLabelsChanged,
  broadcastLlmConnectionsChanged,
  broadcastPagesChanged,
  broadcastSkillsChanged,
  broadcastSourcesChanged,
  broadcastStatusesChanged,
} from './broadcasts.ts';
import { METADATA_WRITE_GUARD_MS } from './constants.ts';
import type { SessionCore } from './core.ts';
import type { ExternalMetadata, ManagedSession } from './managed-session.ts';
import { canonicalLabels } from './metadata.ts';
import { runReadyPrompts } from './prompt-automations.ts';
import { reloadSourcesForWorkspace } from './session-sources.ts';

/**
 * The order here is the order in which changes are applied and announced. A field added to the
 * list is picked, compared and copied without more code, but needs its own branch in announce to
 * reach the windows.
 */
const EXTERNAL_FIELDS = [
  'labels',
  'isFlagged',
  'sessionStatus',
  'name',
  'projectId',
  'kanbanColumn',
] as const satisfies readonly (keyof ExternalMetadata)[];

/** The place of a workspace in the list of workspaces: the watcher's own id, made from the folder, is never used. */
interface WatchedWorkspace {
  id: string;
  rootPath: string;
}

/** Watches a workspace and runs its automations until `stopConfigWatcher`; the first call for a folder counts. */
export function setupConfigWatcher(core: SessionCore, rootPath: string, workspaceId: string): void {
  // During shutdown nothing new is started, as it might not be stopped any more.
  if (core.configWatchers.has(rootPath) || core.shuttingDown) return;
  core.log.info(`Setting up ConfigWatcher for workspace: ${workspaceId} (${rootPath})`);
  const workspace = { id: workspaceId, rootPath };
  // The watcher may come before the automation system because its callbacks look that system up
  // only when they run, and do without it if there is none.
  core.configWatchers.set(rootPath, createConfigWatcher(rootPath, buildCallbacks(core, workspace), core.ports));
  if (core.automationSystems.has(rootPath)) return;
  core.automationSystems.set(rootPath, createAutomationSystem(core, workspace));
  core.log.info(`Initialized AutomationSystem for workspace ${workspaceId}`);
}

/**
 * Both entries are removed before anything is stopped, so a late callback finds no automation
 * system and a new setup for the folder isn't refused. Calling this for a folder that isn't
 * watched does nothing.
 */
export function stopConfigWatcher(core: SessionCore, rootPath: string): void {
  const watcher = core.configWatchers.get(rootPath);
  const automations = core.automationSystems.get(rootPath);
  core.configWatchers.delete(rootPath);
  core.automationSystems.delete(rootPath);
  watcher?.stop();
  if (watcher) core.log.info(`Stopped config watcher for ${rootPath}`);
  // Not awaited: the caller goes on while the system is disposed, and a failure ends up in the log
  // instead of as an unhandled rejection.
  automations?.dispose().then(
    () => core.log.info(`Disposed AutomationSystem for ${rootPath}`),
    (error: unknown) => core.log.error(`Failed to dispose AutomationSystem for ${rootPath}:`, error),
  );
}

/** For writers in this process: the file is looked at even where the system's watch misses the change. */
export function notifyConfigFileChange(core: SessionCore, rootPath: string, relativePath: string): void {
  core.configWatchers.get(rootPath)?.notifyFileChange(relativePath);
}

/** Brings the session's saved metadata to the automations. */
export function notifySessionFileChange(core: SessionCore, session: ManagedSession): void {
  notifyConfigFileChange(core, session.workspace.rootPath, `sessions/${session.id}/session.jsonl`);
}

/** Outside edits are held back for a while: what the watcher reports may be older than what is being saved. */
export function setMetadataWriteGuard(session: ManagedSession): void {
  // Each write starts the time anew, so a series of writes keeps the guard up until the last one's
  // time has passed.
  session._metadataWriteGuardUntil = Date.now() + METADATA_WRITE_GUARD_MS;
}

export function pickExternalMetadata(from: ExternalMetadata): ExternalMetadata {
  const fields: ExternalMetadata = {};
  for (const field of EXTERNAL_FIELDS) copySessionField(from, fields, field);
  return fields;
}

/** The field was set here: an outside edit that still waits must not undo that. */
export function forgetHeldMetadata(session: ManagedSession, field: keyof ExternalMetadata): void {
  // Does nothing if no edits are held; other held fields stay.
  delete session.pendingExternalMetadata?.[field];
}

/** Takes over what another writer changed in a session's file, and says whether anything differed. */
export function applyExternalSessionMetadata(
  core: SessionCore,
  session: ManagedSession,
  fields: ExternalMetadata,
): boolean {
  // A field that is absent is left alone, while one that is present without a value counts as
  // cleared. With only isFlagged given, for example, a differing name is not looked at.
  const changed = EXTERNAL_FIELDS.filter((field) => field in fields && !isSame(field, fields, session));
  for (const field of changed) {
    copySessionField(fields, session, field);
    // Must follow the copy, since announce reads the new value from the session.
    announce(core, session, field);
  }
  if (changed.length === 0) return false;
  core.log.info(`External metadata change detected for session ${session.id}`);
  // Held edits may be applied long after they were read, so the session is saved to bring the file
  // in line with memory.
  core.persistSession(session);
  return true;
}

/**
 * projectId and kanbanColumn match no branch, so they change without an event. A cleared status is
 * sent as an empty text and cleared labels as an empty list.
 */
function announce(core: SessionCore, session: ManagedSession, field: keyof ExternalMetadata): void {
  const { id: sessionId, labels = [], isFlagged, sessionStatus = '', name, workspace } = session;
  if (field === 'labels') core.sendEvent({ type: 'labels_changed', sessionId, labels }, workspace.id);
  if (field === 'isFlagged') {
    core.sendEvent({ type: isFlagged ? 'session_flagged' : 'session_unflagged', sessionId }, workspace.id);
  }
  if (field === 'sessionStatus') {
    core.sendEvent({ type: 'session_status_changed', sessionId, sessionStatus }, workspace.id);
  }
  if (field === 'name') core.sendEvent({ type: 'name_changed', sessionId, name }, workspace.id);
}

function createAutomationSystem(core: SessionCore, workspace: WatchedWorkspace): AutomationSystem {
  return core.ports.automations.create({
    workspaceId: workspace.id,
    workspaceRootPath: workspace.rootPath,
    enableScheduler: true,
    // The prompts run on their own; the automation system doesn't wait for them.
    onPromptsReady: (prompts) => void runReadyPrompts(core, workspace.id, workspace.rootPath, prompts),
    onError: (event, error) => core.log.error(`Automation failed for ${event}:`, error.message),
  });
}

function buildCallbacks(core: SessionCore, { id, rootPath }: WatchedWorkspace): ConfigWatcherCallbacks {
  const { sources, skills } = core.ports;
  // For events that bring no list of their own: the sources are loaded afresh from the folder.
  const sendSources = () => broadcastSourcesChanged(core, id, sources.loadWorkspaceSources(rootPath));
  return {
    // Windows get the new list first; the returned promise lets the watcher's side follow the
    // reload of the sessions' sources.
    onSourcesListChange: (list) => {
      broadcastSourcesChanged(core, id, list);
      return reloadSourcesForWorkspace(core, rootPath);
    },
    onSourceChange: () => {
      sendSources();
      return reloadSourcesForWorkspace(core, rootPath);
    },
    onSourceGuideChange: sendSources,
    onStatusConfigChange: () => broadcastStatusesChanged(core, id),
    onStatusIconChange: () => broadcastStatusesChanged(core, id),
    // Without an automation system for the folder the whole chain is skipped, the catch included.
    onLabelConfigChange: () => {
      broadcastLabelsChanged(core, id);
      core.automationSystems
        .get(rootPath)
        ?.emitLabelConfigChange()
        .catch((error: unknown) => core.log.error('[Automations] Failed to emit LabelConfigChange:', error));
    },
    // Reloaded before the broadcast, so that windows which ask in return meet the new automations.
    onAutomationsConfigChange: () => {
      reloadAutomations(core, { id, rootPath });
      broadcastAutomationsChanged(core, id);
    },
    onPagesListChange: (pages) => {
      core.automationSystems.get(rootPath)?.reloadPageRefreshMatchers();
      broadcastPagesChanged(core, id, pages);
    },
    onSkillsListChange: (list) => broadcastSkillsChanged(core, id, list),
    onSkillChange: () => broadcastSkillsChanged(core, id, skills.loadAllSkills(rootPath)),
    onLlmConnectionsChange: () => broadcastLlmConnectionsChanged(core),
    onAppThemeChange: (theme) => broadcastAppThemeChanged(core, theme),
    onDefaultPermissionsChange: () => broadcastDefaultPermissionsChanged(core),
    // Sessions of all workspaces share one map, so the folder is compared as well. Files of
    // sessions that aren't in memory are passed over.
    onSessionMetadataChange: (sessionId, header) => {
      const session = core.sessions.get(sessionId);
      if (session?.workspace.rootPath === rootPath) handleHeaderChange(core, session, header);
    },
  };
}

function reloadAutomations(core: SessionCore, { id, rootPath }: WatchedWorkspace): void {
  const result = core.automationSystems.get(rootPath)?.reloadConfig();
  // There is no result if the folder has no automation system, for instance after
  // stopConfigWatcher.
  if (!result) return;
  if (result.errors.length === 0) {
    core.log.info(`Reloaded ${result.automationCount} automations for workspace ${id}`);
  } else {
    core.log.error(`Failed to reload automations for workspace ${id}:`, result.errors);
  }
}

/** Called for every change of a session's file, those of this process too. */
function handleHeaderChange(core: SessionCore, session: ManagedSession, header: SessionHeader): void {
  const { id: sessionId, workspace } = session;
  const { rootPath } = workspace;
  // Labels are brought into canonical form first, so that the comparison, the remembered state and
  // the automations all use the same one.
  const inFile = pickExternalMetadata({ ...header, labels: canonicalLabels(core, rootPath, header.labels) });
  const edits = findForeignEdits(session, header, inFile);
  // Must come after findForeignEdits, which needs the previous report: with this one already
  // stored, no value would ever look new.
  session.fileMetadata = inFile;
  if (Object.keys(edits).length > 0) {
    // The queue learns of the foreign header before the edits are taken, because applying them
    // asks for a save.
    sessionPersistenceQueue.noteForeignHeader(rootPath, sessionId, header);
    takeOrHold(core, session, edits);
  }
  // Runs for each report, even if nothing was edited or the edits are held. The values come from
  // the file, so automations can know of a held edit before the session takes it over.
  core.automationSystems
    .get(rootPath)
    ?.updateSessionMetadata(sessionId, {
      permissionMode: header.permissionMode,
      labels: inFile.labels,
      isFlagged: header.isFlagged,
      sessionStatus: header.sessionStatus,
      sessionName: header.name,
    })
    .catch((error: unknown) => core.log.error('[Automations] Failed to update session metadata:', error));
}

/**
 * What another writer changed: a value that is new in the file and that this process did not write. Comparing with
 * memory alone would take a state that is about to be saved for an edit, and undo it.
 */
function findForeignEdits(session: ManagedSession, header: SessionHeader, inFile: ExternalMetadata): ExternalMetadata {
  // The signature tells whether this process wrote the header, whatever memory holds by now.
  const isOwnWrite = sessionPersistenceQueue.isOwnHeader(session.id, getHeaderMetadataSignature(header));
  // While a save is pending, memory may be ahead of the file, so a difference proves nothing about
  // another writer.
  const isSaved = !sessionPersistenceQueue.hasPending(session.id);
  const edits: ExternalMetadata = {};
  for (const field of EXTERNAL_FIELDS) {
    // The signature says nothing of these two.
    const mayBeForeign = field === 'projectId' || field === 'kanbanColumn' ? isSaved : !isOwnWrite;
    // The first report has nothing to compare with, so each field counts as new and only the
    // comparison with memory decides.
    const isNew = !session.fileMetadata || !isSame(field, inFile, session.fileMetadata);
    // Say the last report and this one have the name Seen while memory has Fresh: the name isn't
    // new, so Fresh stays. If the file then turns to Other by a foreign write, the name is new and
    // differs from memory, so it becomes an edit.
    if (mayBeForeign && isNew && !isSame(field, inFile, session)) copySessionField(inFile, edits, field);
  }
  return edits;
}

function takeOrHold(core: SessionCore, session: ManagedSession, edits: ExternalMetadata): void {
  // A session that was never guarded compares with 0 and so counts as free.
  const isGuarded = Date.now() < (session._metadataWriteGuardUntil ?? 0);
  if (!isGuarded && !session.isProcessing) {
    applyExternalSessionMetadata(core, session, edits);
    return;
  }
  // Merged field by field, the later edit winning: a held name A with a flag, followed by name B,
  // leaves name B with the flag.
  session.pendingExternalMetadata = { ...session.pendingExternalMetadata, ...edits };
  const reason = isGuarded ? 'recent programmatic write' : 'processing active';
  core.log.info(`Deferred external metadata update for session ${session.id} (${reason})`);
}

/**
 * Compares what the values mean rather than how they are stored, so that a field left out of the
 * file isn't taken for a change.
 */
function isSame(field: keyof ExternalMetadata, a: ExternalMetadata, b: ExternalMetadata): boolean {
  // Files leave out what is as it would be without them.
  const read = (fields: ExternalMetadata) => {
    // Compared as text because two arrays are never identical. The order counts: a, b differs from
    // b, a, while no labels equal an empty list.
    if (field === 'labels') return JSON.stringify(fields.labels ?? []);
    if (field === 'isFlagged') return fields.isFlagged ?? false;
    // A missing status equals the fallback status, so a file that leaves it out doesn't reset
    // anything.
    if (field === 'sessionStatus') return fields.sessionStatus ?? FALLBACK_STATUS_ID;
    return fields[field];
  };
  return read(a) === read(b);
}
