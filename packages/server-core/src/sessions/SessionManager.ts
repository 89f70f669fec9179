import { getWorkspaces } from '@orvik/shared/config/storage';
import type { Workspace } from '@orvik/shared/config/stored-config';
import type { BrowserPaneManager } from '@orvik/shared/ports/browser-panes';
import type { StoredAttachment } from '@orvik/shared/protocol/messages';
import type { EventSink, RpcServer } from '@orvik/shared/protocol/rpc';
import type { SendMessageOptions, Session } from '@orvik/shared/protocol/session-records';
import { getSessionPath } from '@orvik/shared/sessions/paths';
import type { FileAttachment } from '@orvik/shared/utils/files';
import * as annotations from './annotations.ts';
import * as authRequests from './auth-requests.ts';
import * as backgroundTasks from './background-tasks.ts';
import { broadcastPagesChanged } from './broadcasts.ts';
import * as browserControl from './browser-control.ts';
import { performCleanup } from './cleanup.ts';
import type { PageThumbnailer, SessionCore } from './core.ts';
import * as create from './create.ts';
import { deleteSession } from './delete.ts';
import * as load from './load.ts';
import { managedToSession } from './managed-session.ts';
import * as metadata from './metadata.ts';
import { openSession } from './open-session.ts';
import * as permissions from './permissions.ts';
import * as plans from './plans.ts';
import * as automations from './prompt-automations.ts';
import * as readState from './read-state.ts';
import { releaseWorkspace } from './release-workspace.ts';
import * as runtimeConfig from './runtime-config.ts';
import * as send from './send.ts';
import * as listeners from './session-listeners.ts';
import * as settings from './session-settings.ts';
import * as sources from './session-sources.ts';
import * as share from './share.ts';
import * as taskBinding from './task-binding.ts';
import * as titles from './titles.ts';
import * as transfer from './transfer.ts';
import * as turnEnd from './turn-end.ts';
import * as workspaceWatch from './workspace-watch.ts';

/** What a function of this folder takes after the state. */
type Args<Operation> = Operation extends (core: SessionCore, ...args: infer Rest) => unknown ? Rest : never;

/**
 * The sessions of a server, for whoever is not part of them. The methods only lead to the files that do the work, where
 * each is described.
 */
export class SessionManager {
  readonly #core: SessionCore;
  #cleanup: Promise<void> | undefined;

  constructor(core: SessionCore) {
    this.#core = core;
  }

  // What the host brings, each of which may come late or be replaced:

  setEventSink(sink: EventSink): void {
    this.#core.eventSink = sink;
  }
  setAutomationBinder(binder: SessionCore['automationBinder']): void {
    this.#core.automationBinder = binder;
  }
  setBrowserPaneManager(manager: BrowserPaneManager): void {
    this.#core.browserPaneManager = manager;
    manager.setSessionPathResolver((sessionId) => this.getSessionPath(sessionId) ?? undefined);
  }
  setPageThumbnailer(thumbnailer: PageThumbnailer): void {
    this.#core.enqueuePageThumbnailFn = thumbnailer;
  }
  setRpcServer(server: RpcServer): void {
    this.#core.rpcServer = server;
    this.#core.log.info('[browser-pane] setRpcServer called — remote browser bridge is now available');
  }

  // Start and end:

  initialize(): Promise<void> {
    return load.initialize(this.#core);
  }
  /** Settles with the start, at once when that is over. */
  waitForInit(): Promise<void> {
    return this.#core.initGate.promise;
  }
  reloadSessions(): void {
    load.loadSessionsFromDisk(this.#core);
  }
  /** For a workspace that is added after the start; its folder may have been another one before. */
  adoptWorkspace(workspace: Workspace): void {
    workspaceWatch.stopConfigWatcher(this.#core, workspace.rootPath);
    load.loadWorkspaceSessions(this.#core, workspace);
  }
  releaseWorkspace(workspace: Workspace): Promise<void> {
    return releaseWorkspace(this.#core, workspace);
  }
  /** Runs once; every call waits for it. Flush the sessions afterwards. */
  cleanup(): Promise<void> {
    this.#cleanup ??= performCleanup(this.#core);
    return this.#cleanup;
  }
  flushSession(sessionId: string): Promise<void> {
    return this.#core.flushSession(sessionId);
  }
  flushAllSessions(): Promise<void> {
    return this.#core.flushAllSessions();
  }

  // Reading:

  getWorkspaces(): Workspace[] {
    return getWorkspaces();
  }
  /** Without transcripts, the last active one first; hidden and archived ones too. */
  getSessions(workspaceId?: string): Session[] {
    return [...this.#core.sessions.values()]
      .filter((session) => workspaceId === undefined || session.workspace.id === workspaceId)
      .sort((a, b) => (b.lastMessageAt ?? 0) - (a.lastMessageAt ?? 0))
      .map((session) => managedToSession(session));
  }
  /** With its transcript. */
  getSession(sessionId: string): Promise<Session | null> {
    return openSession(this.#core, sessionId);
  }
  getSessionPath(sessionId: string): string | null {
    const session = this.#core.sessions.get(sessionId);
    return session ? getSessionPath(session.workspace.rootPath, sessionId) : null;
  }
  getSessionWorkingDirectory(sessionId: string): string | undefined {
    return this.#core.sessions.get(sessionId)?.workingDirectory;
  }
  getSessionSources(sessionId: string): string[] {
    return this.#core.sessions.get(sessionId)?.enabledSourceSlugs ?? [];
  }

  // Coming and going:

  createSession(...args: Args<typeof create.createSession>) {
    return create.createSession(this.#core, ...args);
  }
  /** For creators that have their windows told later. */
  notifySessionCreated(...args: Args<typeof create.notifySessionCreated>) {
    create.notifySessionCreated(this.#core, ...args);
  }
  deleteSession(sessionId: string): Promise<void> {
    return deleteSession(this.#core, sessionId);
  }
  exportSession(...args: Args<typeof transfer.exportSession>) {
    return transfer.exportSession(this.#core, ...args);
  }
  importSession(...args: Args<typeof transfer.importSession>) {
    return transfer.importSession(this.#core, ...args);
  }
  exportRemoteSessionTransfer(...args: Args<typeof transfer.exportRemoteSessionTransfer>) {
    return transfer.exportRemoteSessionTransfer(this.#core, ...args);
  }
  importRemoteSessionTransfer(...args: Args<typeof transfer.importRemoteSessionTransfer>) {
    return transfer.importRemoteSessionTransfer(this.#core, ...args);
  }
  shareToViewer(...args: Args<typeof share.shareToViewer>) {
    return share.shareToViewer(this.#core, ...args);
  }
  updateShare(...args: Args<typeof share.updateShare>) {
    return share.updateShare(this.#core, ...args);
  }
  revokeShare(...args: Args<typeof share.revokeShare>) {
    return share.revokeShare(this.#core, ...args);
  }

  // Turns:

  sendMessage(
    sessionId: string,
    message: string,
    attachments?: FileAttachment[],
    storedAttachments?: StoredAttachment[],
    options?: SendMessageOptions,
    existingMessageId?: string,
    isAuthRetry?: boolean,
    onAck?: (messageId: string) => void,
    extra?: { callerClientId?: string | undefined },
  ): Promise<void> {
    const { callerClientId } = extra ?? {};
    const rest = { attachments, storedAttachments, options, existingMessageId, isAuthRetry, onAck, callerClientId };
    return send.sendMessage(this.#core, sessionId, message, rest);
  }
  cancelProcessing(...args: Args<typeof turnEnd.cancelProcessing>) {
    return turnEnd.cancelProcessing(this.#core, ...args);
  }
  onSessionActivity(...args: Args<typeof listeners.onSessionActivity>) {
    return listeners.onSessionActivity(this.#core, ...args);
  }
  onSessionComplete(...args: Args<typeof listeners.onSessionComplete>) {
    return listeners.onSessionComplete(this.#core, ...args);
  }
  stopBackgroundTask(...args: Args<typeof backgroundTasks.stopBackgroundTask>) {
    return backgroundTasks.stopBackgroundTask(this.#core, ...args);
  }
  getBackgroundTaskOutput(...args: Args<typeof backgroundTasks.getBackgroundTaskOutput>) {
    return backgroundTasks.getBackgroundTaskOutput(this.#core, ...args);
  }
  listBackgroundTasks(...args: Args<typeof backgroundTasks.listBackgroundTasks>) {
    return backgroundTasks.listBackgroundTasks(this.#core, ...args);
  }

  // What the user is asked:

  respondToPermission(...args: Args<typeof permissions.respondToPermission>) {
    return permissions.respondToPermission(this.#core, ...args);
  }
  resendPendingPermissionRequests(...args: Args<typeof permissions.resendPendingPermissionRequests>) {
    permissions.resendPendingPermissionRequests(this.#core, ...args);
  }
  setSessionPermissionMode(...args: Args<typeof permissions.setSessionPermissionMode>) {
    permissions.setSessionPermissionMode(this.#core, ...args);
  }
  getSessionPermissionModeState(...args: Args<typeof permissions.getSessionPermissionModeState>) {
    return permissions.getSessionPermissionModeState(this.#core, ...args);
  }
  respondToCredential(...args: Args<typeof authRequests.respondToCredential>) {
    return authRequests.respondToCredential(this.#core, ...args);
  }
  completeAuthRequest(...args: Args<typeof authRequests.completeAuthRequest>) {
    return authRequests.completeAuthRequest(this.#core, ...args);
  }
  completeAuthRequestsForSource(...args: Args<typeof authRequests.completeAuthRequestsForSource>) {
    return authRequests.completeAuthRequestsForSource(this.#core, ...args);
  }
  reinitializeAuth(...args: Args<typeof authRequests.reinitializeAuth>) {
    return authRequests.reinitializeAuth(this.#core, ...args);
  }
  acceptPlan(...args: Args<typeof plans.acceptPlan>) {
    return plans.acceptPlan(this.#core, ...args);
  }
  setPendingPlanExecution(...args: Args<typeof plans.setPendingPlanExecution>) {
    return plans.setPendingPlanExecution(this.#core, ...args);
  }
  markCompactionComplete(...args: Args<typeof plans.markCompactionComplete>) {
    return plans.markCompactionComplete(this.#core, ...args);
  }
  markPendingPlanExecutionDispatched(...args: Args<typeof plans.markPendingPlanExecutionDispatched>) {
    return plans.markPendingPlanExecutionDispatched(this.#core, ...args);
  }
  clearPendingPlanExecution(...args: Args<typeof plans.clearPendingPlanExecution>) {
    return plans.clearPendingPlanExecution(this.#core, ...args);
  }
  getPendingPlanExecution(...args: Args<typeof plans.getPendingPlanExecution>) {
    return plans.getPendingPlanExecution(this.#core, ...args);
  }

  // How a session works:

  setSessionConnection(...args: Args<typeof settings.setSessionConnection>) {
    return settings.setSessionConnection(this.#core, ...args);
  }
  updateSessionModel(...args: Args<typeof settings.updateSessionModel>) {
    return settings.updateSessionModel(this.#core, ...args);
  }
  updateWorkingDirectory(...args: Args<typeof settings.updateWorkingDirectory>) {
    settings.updateWorkingDirectory(this.#core, ...args);
  }
  setSessionThinkingLevel(...args: Args<typeof metadata.setSessionThinkingLevel>) {
    metadata.setSessionThinkingLevel(this.#core, ...args);
  }
  setSessionSources(...args: Args<typeof sources.setSessionSources>) {
    return sources.setSessionSources(this.#core, ...args);
  }
  refreshConnectionRuntime(...args: Args<typeof runtimeConfig.refreshConnectionRuntime>) {
    return runtimeConfig.refreshConnectionRuntime(this.#core, ...args);
  }
  /** A client is gone: other ones may host the browsers that it had. */
  onClientDisconnected(...args: Args<typeof browserControl.onClientDisconnected>) {
    browserControl.onClientDisconnected(this.#core, ...args);
  }

  // How a session is filed:

  flagSession(...args: Args<typeof metadata.flagSession>) {
    return metadata.flagSession(this.#core, ...args);
  }
  unflagSession(...args: Args<typeof metadata.unflagSession>) {
    return metadata.unflagSession(this.#core, ...args);
  }
  archiveSession(...args: Args<typeof metadata.archiveSession>) {
    return metadata.archiveSession(this.#core, ...args);
  }
  unarchiveSession(...args: Args<typeof metadata.unarchiveSession>) {
    return metadata.unarchiveSession(this.#core, ...args);
  }
  setSessionStatus(...args: Args<typeof metadata.setSessionStatus>) {
    return metadata.setSessionStatus(this.#core, ...args);
  }
  renameSession(...args: Args<typeof titles.renameSession>) {
    return titles.renameSession(this.#core, ...args);
  }
  refreshTitle(sessionId: string) {
    return titles.refreshTitle(this.#core, sessionId);
  }
  setSessionLabels(...args: Args<typeof taskBinding.setSessionLabels>) {
    return taskBinding.setSessionLabels(this.#core, ...args);
  }
  applyTaskLabel(...args: Args<typeof taskBinding.applyTaskLabel>) {
    return taskBinding.applyTaskLabel(this.#core, ...args);
  }
  setSessionProjectId(...args: Args<typeof taskBinding.setSessionProjectId>) {
    return taskBinding.setSessionProjectId(this.#core, ...args);
  }
  setKanbanColumn(...args: Args<typeof taskBinding.setKanbanColumn>) {
    return taskBinding.setKanbanColumn(this.#core, ...args);
  }
  setTaskNodeCount(...args: Args<typeof taskBinding.setTaskNodeCount>) {
    return taskBinding.setTaskNodeCount(this.#core, ...args);
  }
  adoptGeneratedTaskOrchestrator(...args: Args<typeof taskBinding.adoptGeneratedTaskOrchestrator>) {
    return taskBinding.adoptGeneratedTaskOrchestrator(this.#core, ...args);
  }
  bindExistingSessionToTask(...args: Args<typeof taskBinding.bindExistingSessionToTask>) {
    return taskBinding.bindExistingSessionToTask(this.#core, ...args);
  }

  // Its messages:

  updateMessageContent(...args: Args<typeof annotations.updateMessageContent>) {
    annotations.updateMessageContent(this.#core, ...args);
  }
  addMessageAnnotation(...args: Args<typeof annotations.addMessageAnnotation>) {
    annotations.addMessageAnnotation(this.#core, ...args);
  }
  updateMessageAnnotation(...args: Args<typeof annotations.updateMessageAnnotation>) {
    annotations.updateMessageAnnotation(this.#core, ...args);
  }
  removeMessageAnnotation(...args: Args<typeof annotations.removeMessageAnnotation>) {
    annotations.removeMessageAnnotation(this.#core, ...args);
  }

  // What has been read, and what runs:

  setActiveViewingSession(...args: Args<typeof readState.setActiveViewingSession>) {
    readState.setActiveViewingSession(this.#core, ...args);
  }
  clearActiveViewingSession(...args: Args<typeof readState.clearActiveViewingSession>) {
    readState.clearActiveViewingSession(this.#core, ...args);
  }
  markSessionRead(...args: Args<typeof readState.markSessionRead>) {
    return readState.markSessionRead(this.#core, ...args);
  }
  markSessionUnread(...args: Args<typeof readState.markSessionUnread>) {
    return readState.markSessionUnread(this.#core, ...args);
  }
  markAllSessionsRead(...args: Args<typeof readState.markAllSessionsRead>) {
    return readState.markAllSessionsRead(this.#core, ...args);
  }
  getUnreadSummary() {
    return readState.getUnreadSummary(this.#core);
  }
  refreshBadge(): void {
    readState.refreshBadge(this.#core);
  }
  getActiveSessionsInfo() {
    return readState.getActiveSessionsInfo(this.#core);
  }
  getActiveSessionCount(...args: Args<typeof readState.getActiveSessionCount>) {
    return readState.getActiveSessionCount(this.#core, ...args);
  }

  // The workspace around them:

  setupConfigWatcher(...args: Args<typeof workspaceWatch.setupConfigWatcher>) {
    workspaceWatch.setupConfigWatcher(this.#core, ...args);
  }
  notifyConfigFileChange(...args: Args<typeof workspaceWatch.notifyConfigFileChange>) {
    workspaceWatch.notifyConfigFileChange(this.#core, ...args);
  }
  broadcastPagesChanged(...args: Args<typeof broadcastPagesChanged>) {
    broadcastPagesChanged(this.#core, ...args);
  }
  executePromptAutomation(...args: Args<typeof automations.executePromptAutomation>) {
    return automations.executePromptAutomation(this.#core, ...args);
  }
  getWorkspaceAutomationSummary(...args: Args<typeof automations.getWorkspaceAutomationSummary>) {
    return automations.getWorkspaceAutomationSummary(this.#core, ...args);
  }
  /** Asks the host for a new picture of a page; without a desktop there are none. */
  enqueuePageThumbnail(workspaceId: string, workspaceRootPath: string, slug: string): void {
    this.#core.enqueuePageThumbnailFn?.({ workspaceId, workspaceRootPath, slug });
  }
}
