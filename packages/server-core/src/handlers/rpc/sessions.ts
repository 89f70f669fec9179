/*
 * Registers what clients can ask of sessions: listing, creating, sending, answering questions,
 * searching and moving them. The handlers check or normalise what comes over the wire and leave
 * the work to the shared session manager. Handlers that show sessions wait for its start and go on
 * even if that failed, whereas those that move sessions pass the failure on. Two things are kept
 * here: which client looks at each workspace, dropped when that client disconnects, and one
 * search, disposed when the server stops.
 */
import { getWorkspaceByNameOrId } from '@orvik/shared/config/storage';
import { THINKING_LEVEL_IDS } from '@orvik/shared/config/thinking-levels';
import type { RpcRequestContext, RpcServer } from '@orvik/shared/protocol/rpc';
import type { ImportSessionResult } from '@orvik/shared/protocol/session-records';
import { perf } from '@orvik/shared/utils/perf';
import { getWorkspaceSessionsPath } from '@orvik/shared/workspaces/paths';
import { z } from 'zod';
import { SessionSearch } from '../../services/search.ts';
import type { HandlerDeps } from '../deps.ts';
import { getCallerWorkspaceId } from '../utils.ts';
import { runSessionCommand } from './session-commands.ts';
import { registerSessionFilesHandlers } from './session-files.ts';

/**
 * `optional` lets a call without options through, but null would be refused, so the handler turns
 * null into undefined before parsing. Badges keep their additional keys because they are loose
 * objects; unknown keys of the options themselves are dropped.
 */
const sendOptionsSchema = z
  .object({
    hidden: z.boolean().optional(),
    badges: z.array(z.looseObject({ rawText: z.string(), label: z.string() })).optional(),
    optimisticMessageId: z.string().optional(),
    skillSlugs: z.array(z.string()).optional(),
    thinkingLevel: z.enum(THINKING_LEVEL_IDS).optional(),
  })
  .optional();

/**
 * A value that is no number makes `parse` throw before the session manager is called, so such an
 * answer does not reach the question at all.
 */
const permissionAnswerSchema = z.object({ rememberForMinutes: z.number().optional() }).optional();

/** Everything that clients do with sessions. */
export function registerSessionsHandlers(server: RpcServer, deps: HandlerDeps): void {
  const { sessionManager, platform } = deps;
  const { logger } = platform;
  registerSessionFilesHandlers(server, deps);

  /** Lists show what is there, even after a start that failed half-way. */
  const waitForSessions = async (occasion: string): Promise<void> => {
    // The failure ends here, so a handler that waits through this function cannot be rejected by a
    // broken start. `occasion` only tells the log which one was waiting.
    try {
      await sessionManager.waitForInit();
    } catch (error) {
      logger.error(`${occasion} continuing after initialization failure:`, error);
    }
  };

  server.handle('sessions:get', (context) =>
    perf.measure('rpc.getSessions', async () => {
      await waitForSessions('GET_SESSIONS');
      const workspaceId = getCallerWorkspaceId(context, deps) ?? undefined;
      const sessions = sessionManager.getSessions(workspaceId);
      logger.debug('[sessions:get] result', { ...context, workspaceId, count: sessions.length });
      // The list of a window that has just opened says who waits for an answer.
      for (const { id } of sessions) sessionManager.resendPendingPermissionRequests(id, context.clientId);
      return sessions;
    }),
  );
  server.handle('sessions:getUnreadSummary', async () => {
    await waitForSessions('GET_UNREAD_SUMMARY');
    return sessionManager.getUnreadSummary();
  });
  server.handle('sessions:markAllRead', (_context, workspaceId) => sessionManager.markAllSessionsRead(workspaceId));

  server.handle('sessions:create', ({ clientId }, workspaceId, options) =>
    perf.measure(
      'rpc.createSession',
      async () => {
        // The manager's own event is switched off because the push below replaces it and can leave
        // out the caller. With both, the other windows would hear of the session twice.
        const session = await sessionManager.createSession(workspaceId, options ?? undefined, {
          emitCreatedEvent: false,
        });
        // The caller shows the session from the answer.
        server.push(
          'session:event',
          { to: 'workspace', workspaceId: session.workspaceId, exclude: clientId },
          { type: 'session_created', sessionId: session.id },
        );
        return session;
      },
      { workspaceId },
    ),
  );
  server.handle('sessions:delete', (_context, sessionId) => sessionManager.deleteSession(sessionId));
  server.handle('sessions:getMessages', ({ clientId }, sessionId) =>
    perf.measure('rpc.getSessionMessages', async () => {
      // A session that is yet to be read from disk is not gone.
      await waitForSessions('GET_MESSAGES');
      const session = await sessionManager.getSession(sessionId);
      // A window that was loaded anew has no card for a question that was asked before.
      sessionManager.resendPendingPermissionRequests(sessionId, clientId);
      return session;
    }),
  );

  server.handle(
    'sessions:sendMessage',
    async (context, sessionId, message, attachments, storedAttachments, options) => {
      // The types do not bind a client at run time. Both checks come before the sending, so a
      // refused call leaves nothing in the transcript.
      if (typeof message !== 'string') throw new Error('Message text is required');
      const checked = sendOptionsSchema.parse(options ?? undefined);
      // The first of three outcomes settles this promise, and later ones have no effect. The
      // callback resolves it with the message id; a failure before that rejects it; a send that
      // ends without calling back rejects it too, or the caller would wait forever. If the
      // provider fails after the callback, the caller already has its id and the late `reject`
      // does nothing, but it still keeps the error from becoming an unhandled rejection.
      const acknowledged = Promise.withResolvers<string>();
      // Answered when the message is on disk; the turn goes on without the caller, and every window hears how it ends.
      sessionManager
        .sendMessage(
          sessionId,
          message,
          attachments ?? undefined,
          storedAttachments ?? undefined,
          checked,
          undefined,
          false,
          acknowledged.resolve,
          { callerClientId: context.clientId },
        )
        .then(
          () => acknowledged.reject(new Error('sendMessage completed without persisting a user message')),
          acknowledged.reject,
        );
      return { accepted: true as const, messageId: await acknowledged.promise };
    },
  );
  server.handle('sessions:cancel', (_context, sessionId, silent) =>
    sessionManager.cancelProcessing(sessionId, silent ?? false),
  );

  // Shells are stopped in the same way as other background tasks: the shell id is passed on as the
  // task id.
  server.handle('sessions:killShell', (_context, sessionId, shellId) =>
    sessionManager.stopBackgroundTask(sessionId, shellId),
  );
  server.handle('sessions:stopBackgroundTask', (_context, sessionId, taskId) =>
    sessionManager.stopBackgroundTask(sessionId, taskId),
  );
  server.handle('sessions:getBackgroundTaskOutput', (_context, sessionId, taskId, kind) =>
    sessionManager.getBackgroundTaskOutput(sessionId, taskId, kind),
  );

  // Only a literal `true` grants anything. A missing value, 1 or the text "true" counts as a
  // refusal, and likewise does not make the permission lasting.
  server.handle('sessions:respondToPermission', (_context, sessionId, requestId, allowed, alwaysAllow, options) =>
    sessionManager.respondToPermission(
      sessionId,
      requestId,
      allowed === true,
      alwaysAllow === true,
      permissionAnswerSchema.parse(options ?? undefined),
    ),
  );
  server.handle('sessions:respondToCredential', (_context, sessionId, requestId, response) =>
    sessionManager.respondToCredential(sessionId, requestId, response),
  );
  /** By workspace: the client that has said last which session its user looks at. */
  const viewers = new Map<string, string>();
  // One client may be the viewer of several workspaces, so the loop does not stop at the first
  // match; a Map allows deleting while it is iterated. If A and then B reported for the same
  // workspace, the entry names B, and the departure of A clears nothing.
  deps.onClientDisconnected((clientId) => {
    for (const [workspaceId, viewer] of viewers) {
      if (viewer !== clientId) continue;
      viewers.delete(workspaceId);
      // An answer that comes now is news to the user.
      sessionManager.clearActiveViewingSession(workspaceId);
    }
  });
  server.handle('sessions:command', ({ clientId }, sessionId, command) => {
    // The command runs before the viewer is noted, so one that is refused by throwing here leaves
    // `viewers` as it was.
    const result = runSessionCommand(deps, sessionId, command);
    if (command.type === 'setActiveViewing') viewers.set(command.workspaceId, clientId);
    return result;
  });
  server.handle('sessions:getPendingPlanExecution', (_context, sessionId) =>
    sessionManager.getPendingPlanExecution(sessionId),
  );
  server.handle('sessions:getPermissionModeState', (_context, sessionId) =>
    sessionManager.getSessionPermissionModeState(sessionId),
  );

  const search = new SessionSearch(logger);
  // The search is shared by all clients, so it lasts as long as the server and does not end with a
  // connection.
  deps.onServerStop(() => search.dispose());
  server.handle('sessions:searchContent', async (_context, workspaceId, query, searchId) => {
    const workspace = getWorkspaceByNameOrId(workspaceId);
    if (!workspace) {
      logger.warn('SEARCH_SESSIONS: Workspace not found:', workspaceId);
      return [];
    }
    // The caller may have given a name or an id, so everything from here on uses the workspace
    // that was found.
    const found = await search.search(query, getWorkspaceSessionsPath(workspace.rootPath), { searchId });
    // The search gets a folder and no word on which sessions are hidden, so these are taken out
    // afterwards. With matches in `a` and `h`, of which `h` is hidden, the set is {h} and only the
    // match in `a` is returned.
    const hidden = new Set(sessionManager.getSessions(workspace.id).flatMap(({ id, hidden }) => (hidden ? [id] : [])));
    return found.filter(({ sessionId }) => !hidden.has(sessionId));
  });

  registerSessionMoves(server, deps);
}

/** Sessions that leave for another workspace or server, or come from one. */
function registerSessionMoves(server: RpcServer, deps: HandlerDeps): void {
  const { sessionManager } = deps;
  // The list of sessions can do without a workspace, but an export cannot, so a missing one
  // becomes an error here.
  const requireCallerWorkspace = (context: RpcRequestContext): string => {
    const workspaceId = getCallerWorkspaceId(context, deps);
    if (!workspaceId) throw new Error('No workspace context');
    return workspaceId;
  };

  server.handle('sessions:export', async (context, sessionId) => {
    // Waits on the manager directly and not through `waitForSessions`: after a failed start the
    // export is rejected.
    await sessionManager.waitForInit();
    const bundle = await sessionManager.exportSession(sessionId, requireCallerWorkspace(context));
    // Having nothing to export is turned into an error, so that a client cannot take an empty
    // answer for a bundle.
    if (!bundle) throw new Error(`Failed to export session ${sessionId}`);
    return bundle;
  });
  server.handle('sessions:import', createSessionImport(deps));
  server.handle('sessions:exportRemoteTransfer', async (context, sessionId) => {
    await sessionManager.waitForInit();
    const payload = await sessionManager.exportRemoteSessionTransfer(sessionId, requireCallerWorkspace(context));
    if (!payload) throw new Error(`Failed to export remote transfer for session ${sessionId}`);
    return payload;
  });
  server.handle('sessions:importRemoteTransfer', async (_context, targetWorkspaceId, payload) => {
    await sessionManager.waitForInit();
    return sessionManager.importRemoteSessionTransfer(requireTarget(targetWorkspaceId), payload);
  });
}

/** The handler of `sessions:import`, whose bundle may also come in chunks. */
export function createSessionImport({ sessionManager }: Pick<HandlerDeps, 'sessionManager'>) {
  return async (
    _context: RpcRequestContext,
    targetWorkspaceId: unknown,
    bundle: unknown,
    mode: unknown,
  ): Promise<ImportSessionResult> => {
    await sessionManager.waitForInit();
    // The arguments are typed as unknown because they come from a client. Target and mode are
    // checked here, in this order; the bundle is handed on as it came.
    const target = requireTarget(targetWorkspaceId);
    if (mode !== 'move' && mode !== 'fork') throw new Error(`Invalid dispatch mode: ${mode}`);
    return sessionManager.importSession(target, bundle, mode);
  };
}

/**
 * Narrows the value to a string that is not empty. It does not look the workspace up, so an id
 * that passes may still belong to none.
 */
function requireTarget(workspaceId: unknown): string {
  if (typeof workspaceId !== 'string' || !workspaceId) throw new Error('targetWorkspaceId is required');
  return workspaceId;
}
