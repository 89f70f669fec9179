/*
 * Assembles the state and callbacks that a window's shell hands to its content. Server-held lists
 * come through useServerValue, each with a loader and mostly a change listener, while session
 * options are read from their atom. The callbacks delegate to the session actions and are memoised
 * apart from the data, and a final memo joins both with the openers given by the caller. Object
 * identity matters throughout, since the memos and the loading compare by reference.
 */
import type { LlmConnectionWithStatus } from '@orvik/shared/config/llm-connections';
import type { LabelNode } from '@orvik/shared/labels/types';
import type { SessionStatusDef } from '@orvik/shared/statuses/types';
import type { SessionView } from '@orvik/shared/views/storage';
import { useAtomValue } from 'jotai';
import { useMemo } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { t } from '../../ui/i18n.ts';
import { useIsNarrow } from '../../ui/media.ts';
import { useServerValue } from '../../ui/use-server-value.ts';
import { sessionOptionsAtom } from '../session/atoms.ts';
import { runSessionCommand } from '../session/run-command.ts';
import type { AppShellState } from '../session/shell-context.ts';
import { useWorkspaces } from '../session/workspaces.ts';
import { changeLabels, changeSessionOptions, createSession, sendMessage } from './session-actions.ts';
import type { WindowState } from './window-state.ts';

type Openers = Pick<AppShellState, 'onSelectWorkspace' | 'onOpenFile' | 'onOpenUrl'>;

/**
 * The initial value doubles as a marker: a loaded empty list is a different array, so comparing
 * with this constant tells "not answered yet" from "no connections".
 */
const NO_CONNECTIONS: readonly LlmConnectionWithStatus[] = [];
const NO_STATUSES: readonly SessionStatusDef[] = [];
const NO_LABELS: readonly LabelNode[] = [];
const NO_VIEWS: readonly SessionView[] = [];

/**
 * Kept outside the hook so that each function has one identity over all renders; functions created
 * during rendering would look like new sources each time.
 */
const loadConnections = () => bridge().listLlmConnectionsWithStatus();
const followConnections = (reload: () => void) => bridge().onLlmConnectionsChanged(reload);
const followStatuses = (reload: () => void) => bridge().onStatusesChanged(reload);
const followLabels = (reload: () => void) => bridge().onLabelsChanged(reload);

/** Everything that the shell of a window offers to what lies in it. */
export function useShellState({ store, workspaceId }: WindowState, openers: Openers): AppShellState {
  const [workspaces, onRefreshWorkspaces] = useWorkspaces();
  const [llmConnections] = useServerValue(NO_CONNECTIONS, loadConnections, followConnections);
  // The loaders change only with the workspace, and their new identity is what causes the lists to
  // be loaded for the new one. Without a workspace they resolve to the empty constants and send no
  // request.
  const loaders = useMemo(
    () => ({
      statuses: async () => (workspaceId ? await bridge().listStatuses(workspaceId) : NO_STATUSES),
      labels: async () => (workspaceId ? await bridge().listLabels(workspaceId) : NO_LABELS),
      views: async () => (workspaceId ? await bridge().listViews(workspaceId) : NO_VIEWS),
    }),
    [workspaceId],
  );
  // Not while the list is loading.
  const isWithoutModel = llmConnections !== NO_CONNECTIONS && llmConnections.length === 0;
  const [sessionStatuses] = useServerValue(NO_STATUSES, loaders.statuses, followStatuses);
  const [labels] = useServerValue(NO_LABELS, loaders.labels, followLabels);
  // Saved views are announced as labels.
  const [views] = useServerValue(NO_VIEWS, loaders.views, followLabels);
  const sessionOptions = useAtomValue(sessionOptionsAtom);
  const isCompactMode = useIsNarrow();

  // Depends on the store and isWithoutModel alone, so new labels, statuses or views leave the
  // callbacks identical.
  const actions = useMemo<Pick<AppShellState, SessionAction>>(
    () => ({
      // The promise can be dropped here and for labels: both functions catch a refused command
      // themselves, restore the old choice and show a toast.
      onSessionOptionsChange: (id, change) => void changeSessionOptions(store, id, change),
      onSessionStatusChange: (id, state) => void runSessionCommand(id, { type: 'setSessionStatus', state }),
      onSessionLabelsChange: (id, next) => void changeLabels(store, id, next),
      // Hands the promise on, unlike the callbacks above, so the caller gets the new session or
      // the failure.
      onCreateSession: (id, options) => createSession(store, id, options),
      onSendMessage: async (id, text, message) => {
        // Nothing could answer: the text stays with its writer.
        if (isWithoutModel) throw new Error(t('settings.ai.noConnections'));
        // Reached only past the check, so a message refused for want of a model never appears in
        // the transcript. A failed send rejects to the caller as well.
        await sendMessage(store, id, text, message);
      },
    }),
    [store, isWithoutModel],
  );
  // `openers` is compared by reference, so a caller that builds it anew on each render gets a new
  // shell state each time.
  return useMemo(
    () => ({
      workspaces,
      activeWorkspaceId: workspaceId,
      activeWorkspaceSlug: workspaces.find(({ id }) => id === workspaceId)?.slug ?? null,
      isCompactMode,
      llmConnections,
      isWithoutModel,
      sessionStatuses,
      labels,
      views,
      // Both come with servers that know them.
      sources: [],
      skills: [],
      sessionOptions,
      onRefreshWorkspaces,
      ...actions,
      ...openers,
    }),
    [
      workspaces,
      workspaceId,
      isCompactMode,
      llmConnections,
      isWithoutModel,
      sessionStatuses,
      labels,
      views,
      sessionOptions,
      onRefreshWorkspaces,
      actions,
      openers,
    ],
  );
}

/**
 * Names the callbacks that the actions memo has to supply; leaving one out there is a type error.
 */
type SessionAction =
  'onSessionOptionsChange' | 'onSessionStatusChange' | 'onSessionLabelsChange' | 'onCreateSession' | 'onSendMessage';
