/*
 * Turns sessions, background tasks, labels and statuses into the plain records that the session
 * tools hand out. The session functions work on the sessions they are given and share one short
 * summary, which the detailed description and the list page extend in their own ways. The label
 * and status functions load the workspace's configuration at each call, and so follow its changes.
 */
import { loadLabelConfig } from '@orvik/shared/labels/storage';
import { extractLabelId, resolveSessionLabels } from '@orvik/shared/labels/values';
import type {
  BackgroundTaskSummary,
  LabelResolution,
  ListSessionsOptions,
  SessionInfo,
  SessionListPage,
  StatusResolution,
} from '@orvik/shared/ports/session-tools';
import { FALLBACK_STATUS_ID, loadStatusConfig } from '@orvik/shared/statuses/storage';
import type { BackgroundTaskInfo, ManagedSession } from './managed-session.ts';

const DEFAULT_PAGE_SIZE = 20;
const MAX_PAGE_SIZE = 100;

export function describeSession(session: ManagedSession): SessionInfo {
  const { workingDirectory, projectId, llmConnection, model, permissionMode = 'ask', agent } = session;
  return {
    ...summarize(session),
    permissionMode,
    workingDirectory,
    projectId,
    llmConnection,
    model,
    isActive: agent !== null,
  };
}

/** One page of the given sessions, archived and hidden ones included. */
export function listSessionPage(
  sessions: readonly ManagedSession[],
  { status, label, search, sortBy = 'recent', limit = DEFAULT_PAGE_SIZE, offset = 0 }: ListSessionsOptions = {},
): SessionListPage {
  const words = search?.toLowerCase();
  // The sort makes a copy, so the caller's array keeps its order. An empty status, label or search
  // counts as no filter, and a session without a name matches no search.
  const found = sessions
    .toSorted((a, b) => (b.lastMessageAt ?? 0) - (a.lastMessageAt ?? 0))
    .filter(
      ({ sessionStatus, labels = [], name }) =>
        (!status || sessionStatus === status) &&
        (!label || labels.some((entry) => entry === label || extractLabelId(entry) === label)) &&
        (!words || name?.toLowerCase().includes(words)),
    );
  // The sort is stable: sessions that are equal in the chosen order stay with the latest message
  // first. An unknown order leaves that first sorting as it is.
  const order = ORDERS.get(sortBy);
  if (order) found.sort(order);
  // A limit of 500 at offset 40 gives the entries 40 to 139 at most. The total below counts the
  // matches before this cut, so a caller can tell whether more pages follow.
  const page = found.slice(offset, offset + Math.min(limit, MAX_PAGE_SIZE)).map((session) => {
    const { projectId } = session;
    return { ...summarize(session), projectId };
  });
  return { total: found.length, returned: page.length, sessions: page };
}

/**
 * A missing name or status compares as empty text and comes before the others.
 */
const ORDERS = new Map<string, (a: ManagedSession, b: ManagedSession) => number>([
  ['recent', (a, b) => b.createdAt - a.createdAt],
  ['name', (a, b) => (a.name ?? '').localeCompare(b.name ?? '')],
  ['status', (a, b) => (a.sessionStatus ?? '').localeCompare(b.sessionStatus ?? '')],
]);

export function describeBackgroundTask(task: BackgroundTaskInfo): BackgroundTaskSummary {
  const { taskId, intent, kind, status, startTime, completedAt, untracked, startUnknown } = task;
  // Their start is not known.
  if (untracked || startUnknown) {
    return {
      taskId,
      ...(intent && { intent }),
      ...(kind && { kind }),
      status,
      completedAt,
      ...(untracked && { untracked }),
    };
  }
  // A running task is measured up to now. One that started at 1000 ms and completed at 3600 ms
  // took 2.6 s and shows 3. A duration the task carries itself goes first, and the lower bound
  // keeps a clock that was set back from giving a negative one.
  const end = status === 'running' ? Date.now() : (completedAt ?? Date.now());
  const elapsedSeconds = task.elapsedSeconds ?? Math.max(0, Math.round((end - startTime) / 1000));
  return { taskId, intent, ...(kind && { kind }), status, startTime, elapsedSeconds, completedAt };
}

export function resolveLabels(workspaceRootPath: string, labels: readonly string[]): LabelResolution {
  // The reasons come as key and value pairs and leave as a plain object, which JSON can carry.
  const { reasons, ...resolution } = resolveSessionLabels(labels, loadLabelConfig(workspaceRootPath).labels);
  return { ...resolution, reasons: Object.fromEntries(reasons) };
}

/** By id, else by name. */
export function resolveStatus(workspaceRootPath: string, text: string): StatusResolution {
  const { statuses } = loadStatusConfig(workspaceRootPath);
  const name = text.toLowerCase();
  // The whole list is searched for the id before any label is looked at, so a status labelled like
  // another one's id can't take its place. Ids must match exactly, labels in any case.
  const status = statuses.find(({ id }) => id === text) ?? statuses.find(({ label }) => label.toLowerCase() === name);
  const available = statuses.map(({ id }) => id);
  return { resolved: status?.id ?? null, available, ...(status && { category: status.category }) };
}

function summarize({ id, name, labels = [], sessionStatus, createdAt }: ManagedSession) {
  // An empty name gives way to the id too, which a check for undefined alone would let through.
  return { id, name: name || id, labels, status: sessionStatus ?? FALLBACK_STATUS_ID, createdAt };
}
