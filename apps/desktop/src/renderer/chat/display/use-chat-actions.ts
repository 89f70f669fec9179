/*
 * Builds the functions behind a session's chat: sending and retrying messages, answering the
 * agent's requests, opening links and files, and branching. They read the session from the jotai
 * store at the moment of the call, so they need not be rebuilt when messages arrive. A retry goes
 * through the same send as a new message. An answer first takes its request out of the store, then
 * goes over the bridge; if that fails, the request returns to the store and a toast tells why.
 */
import type { FileAttachment } from '@orvik/shared/utils/files';
import { useStore } from 'jotai';
import { useContext, useMemo } from 'react';
import { NavigationContext } from '../../app/navigation/context.ts';
import { buildRoute } from '../../app/navigation/routes.ts';
import { authRequestsAtomFamily, permissionRequestsAtomFamily, sessionAtomFamily } from '../../app/session/atoms.ts';
import { type MessageExtras, useAppShell } from '../../app/session/shell-context.ts';
import { bridge } from '../../ui/bridge.ts';
import { t } from '../../ui/i18n.ts';
import { toast } from '../../ui/toast/toast.ts';
import type { Interaction, InteractionResponse } from '../cards/types.ts';
import type { TurnHandlers } from '../turns/TurnCard.tsx';
import { addFollowUps, findPendingFollowUps, markFollowUpsSent } from './follow-ups.ts';

export interface ChatActions {
  handlers: TurnHandlers;
  /** Rejects when the server did not take the message. */
  send: (text: string, message?: MessageExtras, options?: { withFollowUps?: boolean }) => Promise<void>;
  /** Sends the last message of the user again. */
  retry: () => Promise<void>;
  respond: (interaction: Interaction, response: InteractionResponse) => Promise<void>;
}

/** What the user can do in the conversation of a session. The same functions as long as the session is the same. */
export function useChatActions(sessionId: string): ChatActions {
  const store = useStore();
  const shell = useAppShell();
  const navigation = useContext(NavigationContext);
  const navigate = navigation?.navigate;
  const { onOpenFile, onOpenUrl, onSendMessage, onCreateSession } = shell ?? {};
  // The memo keeps the handlers identical between renders, which memoized cards rely on to skip
  // rendering. A new callback from the shell or the navigation rebuilds them.
  return useMemo(() => {
    // Reads without subscribing, so a new message does not by itself render the caller again, and
    // no closure holds an old session.
    const getSession = () => store.get(sessionAtomFamily(sessionId));

    const branch = async (messageId: string, { newPanel }: { newPanel: boolean }) => {
      const session = getSession();
      if (!session || !onCreateSession) return;
      const { workspaceId, workingDirectory, permissionMode, llmConnection, model, projectId } = session;
      const settings = { workingDirectory, permissionMode, llmConnection, model, projectId };
      // The caller drops this promise, so a failure has to end here in a toast. When creation
      // fails, the navigation below is skipped.
      try {
        const branched = await onCreateSession(workspaceId, {
          ...settings,
          branchFromSessionId: sessionId,
          branchFromMessageId: messageId,
        });
        const details = { type: 'session', id: branched.id };
        navigate?.(buildRoute({ navigator: 'sessions', sessionFilter: { kind: 'allSessions' }, details }), {
          newPanel,
        });
      } catch (error) {
        toast.failure(error, t('toast.couldNotCreateBranch'));
      }
    };

    const send: ChatActions['send'] = async (text, message, { withFollowUps = true } = {}) => {
      // Collected before the wait, so that what gets marked below is exactly what went out with
      // this text.
      const followUps = withFollowUps ? findPendingFollowUps(getSession()?.messages ?? []) : [];
      await onSendMessage?.(sessionId, addFollowUps(text, followUps), message);
      // Reached only when sending did not reject: after a failure the follow-ups stay unmarked.
      // The marking is not awaited, so send resolves without it.
      if (followUps.length > 0) void markFollowUpsSent(sessionId, followUps);
    };

    return {
      handlers: {
        onUrlClick: (url) => onOpenUrl?.(url),
        onFileClick: (path) => {
          const { workingDirectory, sessionFolderPath } = getSession() ?? {};
          // With || an empty working directory falls back to the session folder as well, which ??
          // would not do.
          onOpenFile?.(path, workingDirectory || sessionFolderPath);
        },
        onBranch: navigate && ((messageId, options) => void branch(messageId, options)),
      },
      send,
      async retry() {
        // Hidden messages of the user are passed over, so the one sent again is one that is not
        // marked hidden.
        const message = getSession()?.messages.findLast(({ role, hidden }) => role === 'user' && !hidden);
        if (!message) return;
        const { content, badges, attachments: storedAttachments = [] } = message;
        try {
          const files = await Promise.all(
            storedAttachments.map(async ({ storedPath, markdownPath }): Promise<FileAttachment[]> => {
              // A file that yields nothing becomes an empty list, which flat() drops: of three
              // files with one gone, two are sent. A read that rejects stops the whole retry
              // before anything is sent.
              const file = await bridge().readFileAttachment(storedPath);
              return file ? [{ ...file, storedPath, markdownPath }] : [];
            }),
          );
          // The stored content goes out as it stands; follow-ups that are pending now wait for the
          // next new message.
          await send(content, { badges, attachments: files.flat(), storedAttachments }, { withFollowUps: false });
        } catch (error) {
          toast.failure(error, t('toast.cannotSendRightNow'));
        }
      },
      async respond(interaction, response) {
        // The card leaves before the server replies, so the same request cannot be answered twice
        // from it during the wait.
        const putBack = takeRequest(store, interaction);
        try {
          await sendResponse(interaction, response);
        } catch (error) {
          // The agent still waits.
          putBack();
          toast.failure(error);
        }
      },
    };
  }, [store, sessionId, navigate, onOpenFile, onOpenUrl, onSendMessage, onCreateSession]);
}

type Store = ReturnType<typeof useStore>;

/** Removes the card. What it returns puts the request in its place again, unless the turn has ended meanwhile. */
function takeRequest(store: Store, { type, data }: Interaction): () => void {
  const session = store.get(sessionAtomFamily(data.sessionId));
  // Compares the processing flag with the one from when the card was removed. If it was true then
  // and is false now, the turn is over and the request is not put back.
  const isSameTurn = () => store.get(sessionAtomFamily(data.sessionId))?.isProcessing === session?.isProcessing;
  if (type === 'credential') {
    const requests = authRequestsAtomFamily(data.sessionId);
    store.set(requests, (list) => list.filter(({ requestId }) => requestId !== data.requestId));
    // The request returns at the head of the list, before those that arrived during the wait.
    return () => isSameTurn() && store.set(requests, (list) => [data, ...list]);
  }
  const requests = permissionRequestsAtomFamily(data.sessionId);
  store.set(requests, (list) => list.filter(({ requestId }) => requestId !== data.requestId));
  return () => isSameTurn() && store.set(requests, (list) => [data, ...list]);
}

async function sendResponse({ data }: Interaction, response: InteractionResponse): Promise<void> {
  const { sessionId, requestId } = data;
  switch (response.type) {
    case 'permission':
      await bridge().respondToPermission(sessionId, requestId, response.allowed, response.alwaysAllow);
      return;
    case 'admin_approval': {
      const { approved, rememberForMinutes } = response;
      // Approval here is never "always allow": that argument is fixed to false, and the time to
      // remember it goes in the options.
      await bridge().respondToPermission(sessionId, requestId, approved, false, { rememberForMinutes });
      return;
    }
    case 'credential': {
      // The type only selects the case here; the bridge gets the remaining fields.
      const { type: _, ...credential } = response;
      await bridge().respondToCredential(sessionId, requestId, credential);
    }
  }
}
