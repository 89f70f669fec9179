/*
 * Works out which model a session uses and which connections it may choose from, and passes a
 * change on over the bridge. It keeps no state: what it returns follows from the session, the
 * connections and the workspace's defaults, so a change shows once those come in anew.
 */
import { isSessionConnectionUnavailable, type LlmConnectionWithStatus } from '@orvik/shared/config/llm-connections';
import { DEFAULT_THINKING_LEVEL } from '@orvik/shared/config/thinking-levels';
import type { WorkspaceSettings } from '@orvik/shared/protocol/areas/workspaces';
import { bridge } from '../../ui/bridge.ts';
import { toast } from '../../ui/toast/toast.ts';
import { getCurrentModel, type ModelChoice } from './model-choice.ts';
import type { SessionFields } from './use-session-fields.ts';

export interface SessionModel {
  current: ModelChoice | undefined;
  /** Those that the session can still use: a conversation stays with the one that it began on. */
  connections: readonly LlmConnectionWithStatus[];
  /** The session's connection has been deleted. */
  isUnavailable: boolean;
  defaultThinkingLevel: typeof DEFAULT_THINKING_LEVEL;
  change(modelId: string, connectionSlug: string): void;
}

export function useSessionModel(
  session: SessionFields,
  all: readonly LlmConnectionWithStatus[],
  defaults: WorkspaceSettings | null,
): SessionModel {
  const { id, workspaceId, llmConnection, connectionLocked, isNew } = session;
  const current = getCurrentModel(session, all, defaults ?? {});
  // Without a current choice even a settled session is offered all connections.
  const isSettled = connectionLocked || !isNew;
  const change = async (modelId: string, connectionSlug: string) => {
    try {
      // The connection is changed before the model, and only if it differs. If that fails, the
      // model isn't set either. With no current choice the slugs always differ, so the command is
      // sent.
      if (connectionSlug !== current?.connection.slug) {
        await bridge().sessionCommand(id, { type: 'setConnection', connectionSlug });
      }
      await bridge().setSessionModel(id, workspaceId, modelId, connectionSlug);
    } catch (error) {
      toast.failure(error);
    }
  };
  return {
    current,
    connections: isSettled && current ? [current.connection] : all,
    isUnavailable: all.length > 0 && isSessionConnectionUnavailable(llmConnection, all),
    defaultThinkingLevel: defaults?.thinkingLevel ?? DEFAULT_THINKING_LEVEL,
    change: (modelId, connectionSlug) => void change(modelId, connectionSlug),
  };
}
