/*
 * Tests what a session's tools can do and how sessions are spawned, with scripted agents in place
 * of real ones. Each test gets fresh sessions and one caller, for which `start` builds the tools.
 * A spawned session gets its first message in the background, so the tests wait for the child's
 * `chat` call before they look at it or end. Ports that are asked while the tools are built must
 * be replaced before `start` runs.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SpawnSessionRequest } from '@orvik/shared/agent/backend/types';
import { getPermissionMode, setPermissionMode } from '@orvik/shared/agent/mode-manager';
import type { PermissionMode } from '@orvik/shared/agent/mode-types';
import type { PagesToolOptions } from '@orvik/shared/ports/pages';
import { createAbsentPorts } from '@orvik/shared/ports/ports';
import type { SessionScopedToolCallbacks } from '@orvik/shared/ports/session-tools';
import type { TasksPort } from '@orvik/shared/ports/tasks';
import { createProject } from '@orvik/shared/projects/storage';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ManagedSession } from './managed-session.ts';
import { buildSessionToolCallbacks, spawnSession } from './tool-callbacks.ts';

let sessions: TestSessions;
let caller: ManagedSession;
let tools: SessionScopedToolCallbacks;

beforeEach(async () => {
  sessions = await createTestSessions();
  start();
});
afterEach(() => sessions.dispose());

function start(): void {
  caller = sessions.addSession({ name: 'Caller', labels: ['bug'] });
  tools = buildSessionToolCallbacks(sessions.core, caller);
}

/**
 * Returns the session object itself, looked up by id, because `spawnSession` gives back only a
 * short description of it.
 */
async function spawn(request: Partial<SpawnSessionRequest> = {}): Promise<ManagedSession> {
  const { sessionId } = await spawnSession(sessions.core, caller, { prompt: 'Do it', ...request });
  const child = sessions.core.sessions.get(sessionId);
  if (!child) throw new Error('No child');
  return child;
}

/** The agent of the session that was started last, once it has its message. */
async function waitForChild() {
  // Throwing is what makes `vi.waitFor` try again. With two children the newest agent may still be
  // the first one's, so a test that spawns twice looks at the second agent by its index.
  return vi.waitFor(() => {
    const agent = sessions.agents.at(-1);
    if (!agent?.callsOf('chat').length) throw new Error('The child has not begun');
    return agent;
  });
}

// The columns are the caller's mode, the mode asked for and the mode given. A request for more is
// cut down to the caller's, a request for less is granted, and without a request the caller's mode
// is taken over.
test.each<[PermissionMode, PermissionMode | undefined, PermissionMode]>([
  ['ask', 'allow-all', 'ask'],
  ['allow-all', 'safe', 'safe'],
  ['guarded', undefined, 'guarded'],
])('an agent in mode %s that asks for %s starts one in mode %s', async (mode, permissionMode, expected) => {
  // Set through the mode manager, since `spawnSession` reads the caller's mode there by id and not
  // from the session object.
  setPermissionMode(caller.id, mode);
  expect((await spawn({ permissionMode })).permissionMode).toBe(expected);
  // The message is sent without being awaited; waiting here keeps that work from running on into
  // `dispose`.
  await waitForChild();
});

// `/tmp/work/sub` lies inside the caller's folder, so the child may stay guarded. `/tmp` is wider
// than that folder, so the child has to ask.
test.each([
  ['/tmp/work/sub', 'guarded'],
  ['/tmp', 'ask'],
])('a guarded agent in /tmp/work that asks for the folder %s starts one in mode %s', async (workingDirectory, mode) => {
  caller.workingDirectory = '/tmp/work';
  setPermissionMode(caller.id, 'guarded');
  const child = await spawn({ workingDirectory });
  // The mode is held both on the session and in the mode manager, and the two must agree.
  expect([child.permissionMode, getPermissionMode(child.id)]).toEqual([mode, mode]);
  await waitForChild();
});

test('a session that nobody watches starts another one of its kind: it asks nobody', async () => {
  // Marks the caller as started by an automation. The child has no such trigger itself and learns
  // of its state through the spawn.
  caller.triggeredBy = { automationName: 'Nightly' };
  const child = await spawn();
  const agent = await waitForChild();
  // Plays an agent that asks for leave to run a command. The expected reply is a refusal, given
  // without any event that would put the question to a window.
  agent.onPermissionRequest?.({ requestId: 'r', toolName: 'Bash', type: 'bash', command: 'ls', description: 'List' });
  expect(agent.callsOf('respondToPermission')).toEqual([['r', false, false]]);
  expect(sessions.events.map(({ type }) => type)).not.toContain('permission_request');
  expect(child.parentSessionId).toBe(caller.id);
});

test('a spawned session takes over what it is not given, and only files that it may have', async () => {
  Object.assign(caller, { enabledSourceSlugs: ['mail'], model: 'claude-opus-4-8', workingDirectory: '/tmp' });
  const folder = join(sessions.workspace.rootPath, 'notes');
  mkdirSync(folder, { recursive: true });
  // Each file holds its own name as text. The check below can thus tell which file was read,
  // although the attachment carries the given name.
  for (const name of ['plan.txt', 'id.pem']) writeFileSync(join(folder, name), name);
  // Only the first may be attached. The second differs from it in nothing but its name and
  // matching text, the third lies outside the workspace, and the fourth does not exist.
  const paths = [join(folder, 'plan.txt'), join(folder, 'id.pem'), '/etc/hostname', join(folder, 'missing.txt')];
  // An empty list of labels counts as given, so the child has none. The later spawn names no
  // labels and gets the caller's `bug`.
  const child = await spawn({ labels: [], attachments: paths.map((path) => ({ path, name: 'Given name' })) });
  const { enabledSourceSlugs, model, workingDirectory } = caller;
  expect(child).toMatchObject({ enabledSourceSlugs, model, workingDirectory, labels: [] });
  const [message, attachments] = (await waitForChild()).callsOf('chat')[0] ?? [];
  expect([message, attachments]).toEqual([
    'Do it',
    [expect.objectContaining({ name: 'Given name', text: 'plan.txt' })],
  ]);
  expect((await spawn()).labels).toEqual(['bug']);
  await vi.waitFor(() => expect(sessions.agents[1]?.callsOf('chat')).toHaveLength(1));
});

test('tools reach the sessions of their own workspace alone', async () => {
  // Shares everything with the caller's workspace except the id, so the id alone must keep the two
  // apart.
  const foreign = sessions.addSession({ workspace: { ...sessions.workspace, id: 'other' }, name: 'Secret' });
  const own = sessions.addSession({ isProcessing: true });
  const { id } = foreign;
  const refused = `Session ${id} not found in this workspace`;
  await expect(tools.setSessionLabelsFn?.(id, ['x'])).rejects.toThrow(refused);
  await expect(tools.setSessionStatusFn?.(id, 'done')).rejects.toThrow(refused);
  await expect(tools.archiveSessionFn?.(id, true)).rejects.toThrow(refused);
  await expect(tools.sendAgentMessageFn?.(id, 'Hello')).rejects.toThrow(refused);
  // Tools that only read answer with null, an empty list or a list without the session, where
  // those that change something reject.
  expect(tools.getSessionInfoFn?.(id)).toBeNull();
  expect(tools.listBackgroundTasksFn?.(id)).toEqual([]);
  expect(tools.listSessionsFn?.().sessions.map((session) => session.id)).not.toContain(id);
  // The refused message must not have left a trace in the other session.
  expect(foreign).toMatchObject({ messages: [] });

  // The session is in the middle of a turn: archiving it is refused, but unarchiving is not.
  await expect(tools.archiveSessionFn?.(own.id, true)).rejects.toThrow('currently processing a turn');
  await tools.archiveSessionFn?.(own.id, false);
  // Without an id the tools mean the caller itself.
  await tools.setSessionStatusFn?.(undefined, 'done');
  expect(tools.getSessionInfoFn?.()).toMatchObject({ name: 'Caller', status: 'done', permissionMode: 'ask' });
});

test('sessions are listed by page, order and filter', () => {
  // Creation times of 1, 2 and 3 fix the default order, newest first. The archived session is
  // listed as well.
  caller.createdAt = 1;
  sessions.addSession({ id: 'b', name: 'Beta', createdAt: 2, labels: ['priority::3'], sessionStatus: 'done' });
  sessions.addSession({ id: 'a', name: 'alpha', createdAt: 3, isArchived: true });
  const list = (options?: object) => tools.listSessionsFn?.(options)?.sessions.map(({ name }) => name);
  expect(list()).toEqual(['alpha', 'Beta', 'Caller']);
  // Sorting by name ignores case: alpha, Beta, Caller, of which offset 1 and limit 1 pick Beta. A
  // case-sensitive order would give Caller here.
  expect(list({ sortBy: 'name', limit: 1, offset: 1 })).toEqual(['Beta']);
  // The label `priority` also finds `priority::3`, and the search ignores case.
  expect([list({ label: 'priority' }), list({ status: 'done' }), list({ search: 'ALPH' })]).toEqual([
    ['Beta'],
    ['Beta'],
    ['alpha'],
  ]);
  // Three sessions and 110 more make a total of 113, while the 500 asked for are held to 100 on a
  // page.
  for (let count = 0; count < 110; count++) sessions.addSession({ id: `s${count}` });
  expect(tools.listSessionsFn?.({ limit: 500 })).toMatchObject({ total: 113, returned: 100 });
});

test('background tasks are told with their time, where it is known', () => {
  const task = { taskId: 't', status: 'running' as const, startTime: Date.now() - 5000 };
  caller.backgroundTaskRegistry.set('t', task);
  // A start time of 0 tells nothing about how long an untracked task ran, so the expected object
  // has neither a start nor an elapsed time.
  caller.backgroundTaskRegistry.set('u', { ...task, taskId: 'u', status: 'completed', startTime: 0, untracked: true });
  const [tracked, untracked] = tools.listBackgroundTasksFn?.() ?? [];
  expect(tracked).toMatchObject({ taskId: 't', elapsedSeconds: 5 });
  expect(untracked).toEqual({ taskId: 'u', status: 'completed', untracked: true });
});

test('labels and statuses are found by their names', () => {
  expect(tools.resolveStatusFn?.('needs REVIEW')).toMatchObject({ resolved: 'needs-review', category: 'open' });
  expect(tools.resolveStatusFn?.('nothing').resolved).toBeNull();
  // A label that is not found is no error: it comes back apart from the others, with a reason.
  const { resolved, unknown, reasons } = tools.resolveLabelsFn?.(['Bug', 'nothing']) ?? {};
  expect([resolved, unknown, reasons]).toEqual([['bug'], ['nothing'], { nothing: expect.any(String) }]);
});

test('a message to a busy session waits there; an idle one answers it first', async () => {
  const other = sessions.addSession();
  const go = Promise.withResolvers<void>();
  // The scripted turn stops at `go`, which keeps the other session busy for as long as the test
  // needs it.
  sessions.script.turns.push([{ wait: go.promise }, { type: 'text_complete', text: 'Yes', isIntermediate: false }]);
  // Not awaited yet, because the call settles only after the held turn has ended.
  const sent = tools.sendAgentMessageFn?.(other.id, 'One');
  await vi.waitFor(() => expect(other.isProcessing).toBe(true));
  // The target is busy by now, so this call returns at once, without an answer to the message.
  expect(await tools.sendAgentMessageFn?.(other.id, 'Two')).toEqual({ delivery: 'queued', targetBusy: true });
  go.resolve();
  expect(await sent).toEqual({ delivery: 'delivered', targetBusy: false });
  expect(other.messages.map(({ content }) => content)).toContain('Yes');
});

test('notes go to the memory of the session’s project', async () => {
  // A function, so that the same call can be made before and after the caller is bound to a
  // project.
  const append = () => tools.appendProjectMemoryFn?.({ note: 'Use metres' });
  await expect(append()).rejects.toThrow('not bound to a project');
  caller.projectId = createProject(sessions.workspace.rootPath, { name: 'House' }).id;
  const { path = '', heading } = (await append()) ?? {};
  expect(heading).toMatch(/^\d{4}-.*Z — Caller$/);
  expect(readFileSync(path, 'utf8')).toContain('Use metres');
});

test('a task is written down with what it lacks, and gets a session', async () => {
  const specs: unknown[] = [];
  const tasks: TasksPort = {
    ...createAbsentPorts().tasks,
    // `paint` is already taken, so a task with that title must become `paint-2`. This shows that
    // the existing slugs are handed over.
    uniqueTaskSlug: (title, taken) => (taken.has(title) ? `${title}-2` : title),
    listTaskSlugs: () => ['paint'],
    parseTaskSpec(spec) {
      specs.push(spec);
      // `isFlagged` serves merely as a switch here: once it is set, parsing fails with two errors.
      return caller.isFlagged
        ? { success: false, errors: ['No goal', 'No nodes'] }
        : { success: true, spec: { id: 'paint-2', title: 'paint' } };
    },
    async createTaskFromSpec(host, workspaceId, _root, { id: taskSlug }) {
      // Works through the host functions, so the test also covers those that the tool passes to
      // the port.
      const { id } = await host.createSession(workspaceId, { taskSlug });
      await host.setSessionSources(id, ['mail']);
      return { slug: taskSlug, orchestratorSessionId: id, warnings: ['Last'] };
    },
  };
  sessions.core.ports.tasks = tasks;
  const input = { title: 'paint', description: 'Paint it', sources: ['x', 'y'], skills: ['z'], model: 'm' };
  const result = await tools.createTaskFn?.(input);
  const unknown = (kind: string) => `Unknown ${kind} (kept in the spec, but they don't exist in this workspace)`;
  // The tool's own warnings come first, the port's last.
  expect(result?.warnings).toEqual([`${unknown('sources')}: x, y`, `${unknown('skills')}: z`, 'Last']);
  expect(specs).toEqual([
    {
      id: 'paint-2',
      title: 'paint',
      goal: 'Paint it',
      sources: ['x', 'y'],
      skills: ['z'],
      defaults: { model: 'm' },
      nodes: [{ id: 'main', title: 'paint', prompt: 'Paint it' }],
    },
  ]);
  const orchestrator = sessions.core.sessions.get(result?.orchestratorSessionId ?? '');
  expect(orchestrator).toMatchObject({ taskSlug: 'paint-2', enabledSourceSlugs: ['mail'] });
  caller.isFlagged = true;
  await expect(tools.createTaskFn?.(input)).rejects.toThrow('Invalid task spec: No goal; No nodes');
});

test('a changed page reaches the windows and gets a new picture', async () => {
  let options: PagesToolOptions | undefined;
  const { core, workspace, pushes } = sessions;
  core.ports.pages = {
    ...core.ports.pages,
    // Keeps the options, so that the test can call them as the page tools would.
    buildPagesToolCallbacks(given) {
      options = given;
      return undefined;
    },
  };
  // The tools from `beforeEach` were built with the former port. Building them again is what fills
  // `options`.
  start();
  // Set only after the tools were built, which works because the function is looked up when
  // content changes.
  core.enqueuePageThumbnailFn = vi.fn();
  await options?.onPagesMutated?.('home');
  options?.onContentChanged?.('home');
  // Exactly one push is expected: a mutation tells the windows, while changed content just orders
  // a picture.
  expect(pushes).toMatchObject([{ channel: 'pages:changed', args: [workspace.id, []] }]);
  const { id: workspaceId, rootPath: workspaceRootPath } = workspace;
  expect(core.enqueuePageThumbnailFn).toHaveBeenCalledWith({ workspaceId, workspaceRootPath, slug: 'home' });
});
