/*
 * Checks how `createSession` settles the settings of a new session, ties it to a project and
 * branches it from another session, with scripted agents in place of real ones. Most tests store
 * connections, defaults or a source conversation first, call `create`, and then compare the record
 * in memory, the files on disk, the events and what the agent was given. Turn anchors link a
 * message to a place in the backend's own conversation and decide whether a branch can start
 * exactly there. The last table covers branches that are refused or fail, after which no session,
 * folder or running agent of the attempt may remain.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { getPermissionMode } from '@orvik/shared/agent/mode-manager';
import type { LlmConnection } from '@orvik/shared/config/llm-connections';
import { addLlmConnection, deleteLlmConnection, getLlmConnections } from '@orvik/shared/config/llm-storage';
import { createProject, deleteProject } from '@orvik/shared/projects/storage';
import type { Message } from '@orvik/shared/protocol/messages';
import type { CreateSessionOptions } from '@orvik/shared/protocol/session-records';
import { getExistingSessionIds, getSessionAttachmentsPath, getSessionPath } from '@orvik/shared/sessions/paths';
import { loadSession } from '@orvik/shared/sessions/storage';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '@orvik/shared/workspaces/storage';
import type { WorkspaceSessionDefaults } from '@orvik/shared/workspaces/types';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createSession } from './create.ts';
import type { ManagedSession } from './managed-session.ts';
import { getOmniTurnAnchor, saveClaudeTurnAnchor, saveOmniTurnAnchor } from './turn-anchors.ts';

let sessions: TestSessions;

beforeEach(async () => {
  sessions = await createTestSessions();
});
afterEach(async () => {
  // Connections are removed one by one, so that the next test starts with none but its own.
  for (const { slug } of getLlmConnections()) deleteLlmConnection(slug);
  await sessions.dispose();
});

/**
 * Reads `sessions` at the time of the call, because every test gets a new one.
 */
const create = (options?: CreateSessionOptions) => createSession(sessions.core, sessions.workspace.id, options);

function setDefaults(defaults: WorkspaceSessionDefaults): void {
  const { rootPath } = sessions.workspace;
  const config = loadWorkspaceConfig(rootPath);
  if (!config) throw new Error('No workspace configuration');
  // The other settings of the workspace are kept; only its defaults are replaced as a whole.
  saveWorkspaceConfig(rootPath, { ...config, defaults });
}

function connect(slug: string, fields: Partial<LlmConnection> = {}): void {
  const models = ['claude-opus-4-8', 'claude-haiku-4-5'];
  const claude = { providerType: 'anthropic', authType: 'api_key', defaultModel: 'claude-opus-4-8', models } as const;
  // `fields` comes last and wins, so `connect('gpt', chatGpt)` keeps nothing of the Claude
  // settings.
  addLlmConnection({ slug, name: slug, ...claude, models, ...fields });
}

/**
 * A connection of another provider type, for branches within that backend and for the attempt to
 * branch across two.
 */
const chatGpt: Partial<LlmConnection> = {
  providerType: 'omni',
  authType: 'oauth',
  omniAuthProvider: 'openai-codex',
  defaultModel: 'gpt',
  models: ['gpt'],
};

const inWorkspace: WorkspaceSessionDefaults = {
  permissionMode: 'ask',
  thinkingLevel: 'high',
  model: 'claude-sonnet-4-6',
  enabledSourceSlugs: ['mail'],
  workingDirectory: '/tmp',
};

// A row holds its name, what the caller asks for, the defaults of the workspace and the expected
// record. An empty list of sources counts as a choice: the caller's `[]` beats `['mail']`. In the
// same way 'none' leaves the directory undefined and doesn't fall back to '/tmp'. 'Execute' is
// stored as 'allow-all', 'fast' becomes the Haiku model of the connection, and 'default' becomes
// the connection's default model, not the workspace's Sonnet.
test.each<[string, CreateSessionOptions, WorkspaceSessionDefaults, Partial<ManagedSession>]>([
  ['the application decides last', {}, {}, { permissionMode: 'safe', thinkingLevel: 'medium' }],
  ['the workspace decides before it', {}, inWorkspace, inWorkspace],
  [
    'the caller decides first',
    { permissionMode: 'Execute', model: 'claude-opus-4-8', enabledSourceSlugs: [], workingDirectory: '/' },
    inWorkspace,
    { permissionMode: 'allow-all', model: 'claude-opus-4-8', enabledSourceSlugs: [], workingDirectory: '/' },
  ],
  ['no directory', { workingDirectory: 'none' }, inWorkspace, { workingDirectory: undefined }],
  ['the small model', { model: 'fast', llmConnection: 'claude' }, inWorkspace, { model: 'claude-haiku-4-5' }],
  ['the usual model', { model: 'default' }, inWorkspace, { model: 'claude-opus-4-8' }],
])('settings of a new session: %s', async (_case, options, defaults, expected) => {
  connect('claude');
  setDefaults(defaults);
  const session = await create(options);
  expect(sessions.core.sessions.get(session.id)).toMatchObject(expected);
  // The mode manager is asked by session id, apart from the record, and the two have to agree.
  // Rows that expect no mode of their own all use `inWorkspace`, hence 'ask'.
  expect(getPermissionMode(session.id)).toBe(expected.permissionMode ?? 'ask');
});

test('a new session is on disk, known and announced, unless the caller announces it', async () => {
  const { core, workspace, events } = sessions;
  const session = await createSession(core, workspace.id, {
    name: 'New',
    labels: ['bug', 'bug'],
    systemPromptPreset: 'mini',
  });
  expect(session).toMatchObject({ name: 'New', workspaceId: workspace.id, messages: [], isProcessing: false });
  // Read without a flush: the session has to be on disk by the time `createSession` settles. The
  // label given twice is stored once.
  const stored = loadSession(workspace.rootPath, session.id);
  expect(stored).toMatchObject({
    name: 'New',
    labels: ['bug'],
    sdkCwd: getSessionPath(workspace.rootPath, session.id),
  });
  expect(events).toEqual([{ type: 'session_created', sessionId: session.id }]);
  await createSession(core, workspace.id, {}, { emitCreatedEvent: false });
  // Still the one event of the first session, so the second creation was silent.
  expect(events).toHaveLength(1);
});

test('a session belongs to the project that it names, or to that of its parent while it exists', async () => {
  const { rootPath } = sessions.workspace;
  const { id: projectId, slug } = createProject(rootPath, { name: 'House', workingDirectory: '/usr' });
  const parent = await create({ projectId });
  expect(parent).toMatchObject({ projectId, workingDirectory: '/usr' });
  // A directory given by the caller beats that of the project, but the session still belongs to
  // the project.
  expect(await create({ projectId, workingDirectory: '/tmp' })).toMatchObject({ projectId, workingDirectory: '/tmp' });
  expect(await create({ parentSessionId: parent.id })).toMatchObject({ projectId, parentSessionId: parent.id });

  deleteProject(rootPath, slug);
  // The parent's record still names the deleted project. An inherited project that is gone is
  // dropped silently, while one that the caller names is an error.
  expect((await create({ parentSessionId: parent.id })).projectId).toBeUndefined();
  await expect(create({ projectId })).rejects.toThrow(`Project ${projectId} not found in workspace`);
});

/**
 * The content defaults to the id and all timestamps are equal, so only the position in the list
 * gives the order.
 */
const message = (id: string, role: Message['role'], fields: Partial<Message> = {}): Message => {
  return { id, role, content: id, timestamp: 1, ...fields };
};

/** Two questions with their answers, and an attachment of the first one. */
function addConversation(fields: Partial<ManagedSession> = {}): ManagedSession {
  // Claude anchors count only when they name this same `sdkSessionId`, which is why tests repeat
  // 'conversation' or differ from it on purpose.
  const session = sessions.addSession({ sdkSessionId: 'conversation', llmConnection: 'claude', ...fields });
  const folder = getSessionAttachmentsPath(sessions.workspace.rootPath, session.id);
  // The first question refers to one file in its text and to another as an attachment, and the
  // name in the text has spaces and quotes, so finding it takes more than splitting at blanks. The
  // second question names a file that a branch at 'a1' must not take along.
  return Object.assign(session, {
    messages: [
      message('q1', 'user', {
        isQueued: true,
        content: `Look at ${folder}/my "notes".txt, please`,
        attachments: [
          { id: 'a', type: 'text', name: 'a.txt', mimeType: 'text/plain', size: 1, storedPath: `${folder}/a.txt` },
        ],
      }),
      message('a1', 'assistant'),
      message('q2', 'user', { content: `${folder}/later.txt` }),
      message('a2', 'assistant'),
    ],
  });
}

test('a branch has the messages up to its point, and files of its own', async () => {
  connect('claude');
  const { core, workspace, agents, events } = sessions;
  const source = addConversation();
  await core.saveNow(source);
  const sourcePath = getSessionPath(workspace.rootPath, source.id);
  for (const name of ['a.txt', 'my "notes".txt', 'later.txt'])
    writeFileSync(join(sourcePath, 'attachments', name), name);
  // Ties 'a1' to a message of the current conversation, so that the agent can be told where to
  // fork.
  saveClaudeTurnAnchor(sourcePath, 'a1', { sdkSessionId: 'conversation', sdkMessageUuid: 'msg_01' });

  const branch = await create({ branchFromSessionId: source.id, branchFromMessageId: 'a1', llmConnection: 'claude' });
  const folder = join(getSessionPath(workspace.rootPath, branch.id), 'attachments');
  // The message at the point belongs to the branch; everything after it doesn't.
  expect(branch.messages.map(({ id }) => id)).toEqual(['q1', 'a1']);
  // The source's question was still marked as queued; the copy must not carry that mark over.
  expect(branch.messages[0]).not.toHaveProperty('isQueued');
  expect(branch.messages[0]).toMatchObject({
    content: `Look at ${folder}/my "notes".txt, please`,
    attachments: [{ storedPath: `${folder}/a.txt` }],
  });
  // 'later.txt' exists in the source but is mentioned only after the point, so it is not copied.
  const files = ['a.txt', 'my "notes".txt', 'later.txt'].map((name) => existsSync(join(folder, name)));
  expect(files).toEqual([true, true, false]);
  expect(readFileSync(join(folder, 'a.txt'), 'utf8')).toBe('a.txt');

  // The agent is asked exactly once to make the branch ready, before `createSession` returns.
  expect(agents[0]?.callsOf('ensureBranchReady')).toHaveLength(1);
  expect(agents[0]?.config.session).toMatchObject({
    branchFromMessageId: 'a1',
    branchFromSdkSessionId: 'conversation',
    branchFromSdkTurnId: 'msg_01',
    branchFromSessionPath: sourcePath,
  });
  // Compares the whole list, so the order counts too: the connection is reported before the
  // session is announced.
  expect(events.map(({ type }) => type)).toEqual(['connection_changed', 'session_created']);
  // The transcript of the branch waits in the persistence queue, so it is flushed before the file
  // is read. The two empty objects check only that two messages were stored.
  await core.flushSession(branch.id);
  expect(loadSession(workspace.rootPath, branch.id)).toMatchObject({ connectionLocked: true, messages: [{}, {}] });
});

test('a branch remembers all where its point is not known to the backend', async () => {
  connect('claude');
  const source = addConversation();
  const sourcePath = getSessionPath(sessions.workspace.rootPath, source.id);
  // An anchor from a conversation that the source no longer continues, so its message id can't be
  // used.
  saveClaudeTurnAnchor(sourcePath, 'a1', { sdkSessionId: 'an older one', sdkMessageUuid: 'msg_01' });
  // 'q2' has no anchor at all and 'a1' has an outdated one. Both branches are still made, only
  // without a turn to fork at.
  for (const messageId of ['q2', 'a1']) {
    await create({ branchFromSessionId: source.id, branchFromMessageId: messageId, llmConnection: 'claude' });
    expect(sessions.agents.at(-1)?.config.session?.branchFromSdkTurnId).toBeUndefined();
  }
});

test('a branch of another backend can be branched at the messages that it took over', async () => {
  connect('gpt', chatGpt);
  const source = addConversation({ llmConnection: 'gpt' });
  const sourcePath = getSessionPath(sessions.workspace.rootPath, source.id);
  // Both answers get an anchor, so the check below can tell copying those up to the point from
  // copying the whole file.
  for (const id of ['a1', 'a2']) saveOmniTurnAnchor(sourcePath, id, `leaf-${id}`);
  const branch = await create({ branchFromSessionId: source.id, branchFromMessageId: 'a1', llmConnection: 'gpt' });
  const folder = getSessionPath(sessions.workspace.rootPath, branch.id);
  // The branch owns the anchor of 'a1' and can itself be branched there; 'a2' is not in its
  // transcript, so its anchor stays behind.
  expect(['a1', 'a2'].map((id) => getOmniTurnAnchor(folder, id))).toEqual(['leaf-a1', undefined]);
  expect(sessions.agents[0]?.config.session?.branchFromSdkTurnId).toBe('leaf-a1');
});

// Each row gets the source and returns the options, and may first change the source or the script.
// The last column is part of the expected message. '../x' is refused for its form, before it could
// count as a session that was not found.
test.each<[string, (source: ManagedSession) => CreateSessionOptions, string]>([
  ['half a point', ({ id }) => ({ branchFromSessionId: id }), 'both branchFromSessionId and branchFromMessageId'],
  ['no such session', () => ({ branchFromSessionId: 'x', branchFromMessageId: 'a1' }), 'source session x not found'],
  ['a path', () => ({ branchFromSessionId: '../x', branchFromMessageId: 'a1' }), 'Security Error'],
  ['no such message', ({ id }) => ({ branchFromSessionId: id, branchFromMessageId: 'x' }), 'message x not found'],
  [
    'another backend',
    ({ id }) => ({ branchFromSessionId: id, branchFromMessageId: 'a1', llmConnection: 'gpt' }),
    'only supported within the same provider',
  ],
  [
    'no conversation yet',
    (source) => {
      // Without a conversation id the backend has nothing that a branch could continue from.
      source.sdkSessionId = undefined;
      return { branchFromSessionId: source.id, branchFromMessageId: 'a1' };
    },
    'Send one message in the parent session',
  ],
  [
    'an agent that fails',
    ({ id }) => {
      // Runs for the agent that the branch is about to get and makes its preparation fail, so this
      // row fails late, when there is already something to undo.
      sessions.script.prepare = (agent) => {
        agent.ensureBranchReady = () => Promise.reject(new Error('No runtime'));
      };
      return { branchFromSessionId: id, branchFromMessageId: 'a1' };
    },
    'Could not create branch: No runtime',
  ],
])('no branch, and nothing left of it: %s', async (_case, prepare, error) => {
  // Both connections exist, so the row with 'gpt' fails because of the provider and not because
  // the connection is unknown.
  connect('claude');
  connect('gpt', chatGpt);
  const source = addConversation();
  await expect(create(prepare(source))).rejects.toThrow(error);
  expect([...sessions.core.sessions.keys()]).toEqual([source.id]);
  // The folder on disk is checked apart from the map, since removing the one doesn't remove the
  // other.
  expect([...getExistingSessionIds(sessions.workspace.rootPath)].filter((id) => id !== source.id)).toEqual([]);
  // Also true where no agent was made, as in rows that fail while the options are checked.
  expect(sessions.agents.every(({ disposed }) => disposed)).toBe(true);
});
