import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { createSdkMcpServer, tool } from '@anthropic-ai/claude-agent-sdk';
import { enterCleanEnvironment } from '@orvik/testkit/clean-env';
import {
  type ModelEndpoint,
  type ModelRequestBody,
  type ModelStep,
  startModelEndpoint,
} from '@orvik/testkit/model-endpoint';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { ensureConfigDir } from '../config/config-dir.ts';
import { CONFIG_FILE } from '../config/config-write.ts';
import type { LlmConnection } from '../config/llm-connections.ts';
import { addLlmConnection } from '../config/llm-storage.ts';
import { getCredentialManager } from '../credentials/manager.ts';
import { createAbsentPorts } from '../ports/ports.ts';
import type { LoadedSource, McpClientPool } from '../ports/sources.ts';
import { getSessionPath, getSessionPlansPath } from '../sessions/paths.ts';
import type { AgentEvent } from './backend/events.ts';
import type { AgentSessionConfig, BackendConfig } from './backend/types.ts';
import { initBashParser } from './bash-validator/parser.ts';
import { ClaudeAgent } from './claude-agent.ts';
import type { ToolPermissionRequest } from './core/pre-tool-use-types.ts';
import { setPermissionMode } from './mode-manager.ts';

interface Session {
  agent: ClaudeAgent;
  endpoint: ModelEndpoint;
  id: string;
  /** The folder that the agent works in. */
  folder: string;
  /** Runs a turn to its end. */
  send: (text: string) => Promise<AgentEvent[]>;
}

/** A picture of one pixel. */
const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

const open: Session[] = [];

beforeAll(async () => {
  enterCleanEnvironment();
  ensureConfigDir();
  writeFileSync(CONFIG_FILE, JSON.stringify({ workspaces: [] }));
  await initBashParser();
});

afterAll(async () => {
  for (const { agent, endpoint } of open) {
    agent.destroy();
    await endpoint.close();
  }
  // No process outlives its agent.
  const children = () => spawnSync('pgrep', ['-P', String(process.pid)], { encoding: 'utf8' }).stdout;
  await vi.waitFor(() => expect(children()).toBe(''));
});

interface SessionOptions extends Omit<Partial<BackendConfig>, 'session'> {
  session?: Partial<AgentSessionConfig>;
  /** One process for all turns. */
  keepsProcess?: boolean;
}

async function startSession(
  script: ModelStep[],
  { session, keepsProcess = true, ...config }: SessionOptions = {},
): Promise<Session> {
  const endpoint = await startModelEndpoint();
  endpoint.script(...script);
  const rootPath = mkdtempSync(join(tmpdir(), 'orvik-workspace-'));
  const folder = join(rootPath, 'project');
  const id = `s${open.length}`;
  mkdirSync(folder);
  mkdirSync(getSessionPath(rootPath, id), { recursive: true });
  const slug = `connection-${id}`;
  addLlmConnection({
    slug,
    name: slug,
    providerType: 'anthropic',
    authType: 'api_key_with_endpoint',
    baseUrl: endpoint.url,
    defaultModel: 'claude-opus-4-8',
  });
  process.env.ORVIK_KEEP_BG_AGENTS_ALIVE = keepsProcess ? '1' : '0';
  const agent = new ClaudeAgent({
    workspace: { id: 'w', name: 'W', slug: 'w', rootPath, createdAt: 0 },
    ports: createAbsentPorts(),
    connectionSlug: slug,
    providerType: 'anthropic',
    model: 'claude-opus-4-8',
    miniModel: 'claude-haiku-4-5',
    skipConfigWatcher: true,
    ...config,
    session: { id, workspaceRootPath: rootPath, workingDirectory: folder, sdkCwd: folder, ...session },
  });
  const send = async (text: string) => {
    const events: AgentEvent[] = [];
    for await (const event of agent.chat(text)) events.push(event);
    return events;
  };
  const started = { agent, endpoint, id, folder, send };
  open.push(started);
  await agent.postInit();
  return started;
}

/** What the latest request says after the system prompt. */
function lastRequest({ endpoint }: Session): string {
  return JSON.stringify(endpoint.turns().at(-1)?.body?.messages);
}

/** The messages that the latest request has more than the one before it. */
function lastMessageOf(endpoint: ModelEndpoint): string {
  const [before, last] = endpoint
    .turns()
    .slice(-2)
    .map(({ body }) => body?.messages ?? []);
  return JSON.stringify(last?.slice(before?.length));
}

function source(slug: string): LoadedSource {
  const config = { id: slug, name: slug, slug, enabled: true, provider: 'x', type: 'mcp' as const };
  return { config, guide: null, folderPath: '', workspaceRootPath: '', workspaceId: 'w' };
}

function sourcePool(slug: string, callTool: McpClientPool['callTool']): McpClientPool {
  const inputSchema = { type: 'object', properties: { query: { type: 'string' } }, required: ['query'] };
  return {
    sync: async () => [],
    getConnectedSlugs: () => [slug],
    getTools: () => [{ name: 'search', inputSchema }],
    callTool,
    getSourceFeatures: () => undefined,
    setSummarizeCallback: () => {},
    disconnectAll: async () => {},
  };
}

function textsOf(events: readonly AgentEvent[]): string[] {
  return events.flatMap((event) => (event.type === 'text_complete' ? event.text : []));
}

function typesOf(events: readonly AgentEvent[]): string[] {
  return events.map((event) => event.type);
}

const say = (text: string): ModelStep => ({ reply: [{ text }] });
const call = (tool: string, input: object): ModelStep => ({ reply: [{ tool, input }] });

describe.concurrent('with the real executable', () => {
  test('Explore refuses a command that writes and tells the model why', async ({ expect }) => {
    const session = await startSession([call('Bash', { command: 'touch x' }), say('I may not.')], {
      session: { permissionMode: 'safe' },
    });
    const events = await session.send('Make x');
    expect(existsSync(join(session.folder, 'x'))).toBe(false);
    expect(lastRequest(session)).toContain('[ERROR] Bash command `touch x` is not in the read-only allowlist.');
    expect(lastRequest(session)).toContain('Effective mode: Explore');
    expect(events.filter((event) => event.type === 'complete')).toHaveLength(1);
    expect(events.at(-1)?.type).toBe('complete');
  });

  test('Explore writes into the plans folder and nowhere else', async ({ expect }) => {
    const session = await startSession([], { session: { permissionMode: 'safe' } });
    const plans = getSessionPlansPath(session.agent.getWorkspace().rootPath, session.id);
    mkdirSync(plans, { recursive: true });
    symlinkSync(session.folder, join(plans, 'link'));
    const write = (target: string) => call('Bash', { command: `cat > ${target} << 'EOF'\nplan\nEOF` });
    session.endpoint.script(write(`${plans}/p.md`), write(`${plans}/'..'/x`), write(`${plans}/link/x`), say('Done.'));
    const events = await session.send('Plan');
    const results = events.flatMap((event) => (event.type === 'tool_result' ? event.result : []));
    expect(readFileSync(join(plans, 'p.md'), 'utf8')).toBe('plan\n');
    const refusal = 'Write blocked (Explore mode) - target not in allowed folders:';
    expect(results.map((result) => result.includes(refusal))).toEqual([false, true, true]);
    expect([join(plans, '../x'), join(session.folder, 'x')].filter(existsSync)).toEqual([]);
  });

  test('Ask waits for the user and remembers what is always allowed', async ({ expect }) => {
    const session = await startSession([], { session: { permissionMode: 'ask' } });
    const { agent, folder } = session;
    const asked: ToolPermissionRequest[] = [];
    const answers = [
      [true, true],
      [false, false],
    ] as const;
    agent.onPermissionRequest = (request) => {
      const [allowed, always] = answers[asked.push(request) - 1] ?? [false, false];
      void setTimeout(20).then(() => agent.respondToPermission(request.requestId, allowed, always));
    };
    const write = (path: string) => call('Write', { file_path: join(folder, path), content: 'x' });
    session.endpoint.script(write('a.txt'), write('b.txt'), write('s/c.txt'));
    const events = await session.send('Write');
    expect(asked).toMatchObject([
      { type: 'file_write', description: `Write: ${folder}/a.txt`, toolName: 'Write', canRemember: true },
      { type: 'file_write', description: `Write: ${folder}/s/c.txt` },
    ]);
    expect(['a.txt', 'b.txt', 's/c.txt'].map((path) => existsSync(join(folder, path)))).toEqual([true, true, false]);
    const denied = events.findLast((event) => event.type === 'tool_result');
    expect(denied).toMatchObject({ isError: true, result: expect.stringContaining('User denied permission') });
    // The denial ends the turn without another request.
    expect(session.endpoint.turns()).toHaveLength(3);
  });

  test('a check that breaks lets nothing run', async ({ expect }) => {
    const session = await startSession([call('Bash', { command: 'touch x' }), say('Failed.')], {
      session: { permissionMode: 'ask' },
    });
    const { agent, folder } = session;
    agent.onPermissionRequest = ({ requestId }) => agent.respondToPermission(requestId, true);
    // No path can be made of this slug, so the rules of the source can't be read.
    await agent.setSourceServers({ 'a:b': { type: 'stdio', command: 'x' } }, {});
    await session.send('Make x');
    expect(existsSync(join(folder, 'x'))).toBe(false);
    expect(lastRequest(session)).toContain('The permission check failed, so the call did not run');
  });

  test('two messages during a tool call reach the model in order; a later one is handed back', async ({ expect }) => {
    const session = await startSession([
      call('Bash', { command: 'sleep 0.2' }),
      call('Bash', { command: 'true' }),
      { reply: [{ text: ['Al', 'most', ' done'], delayMs: 50 }] },
    ]);
    const { agent } = session;
    agent.setPermissionMode('allow-all');
    const events: AgentEvent[] = [];
    for await (const event of agent.chat('Work')) {
      const isFirstOf = (type: AgentEvent['type']) =>
        event.type === type && !events.some((earlier) => earlier.type === type);
      if (isFirstOf('tool_start')) {
        expect(agent.canSteerNow()).toBe(true);
        expect([agent.redirect('use tabs'), agent.redirect('be quick')]).toEqual([true, true]);
      }
      if (isFirstOf('text_delta')) agent.redirect('and this', { messageId: 'm3' });
      events.push(event);
    }
    expect(lastRequest(session)).toContain('Message 1:\\nuse tabs\\n\\nMessage 2:\\nbe quick');
    expect(events.slice(-2)).toMatchObject([
      { type: 'steer_undelivered', message: 'and this', messageId: 'm3' },
      { type: 'complete' },
    ]);
  });

  test('a compaction leaves the conversation as it is', async ({ expect }) => {
    const session = await startSession([
      say('One.'),
      say('Two.'),
      say('<summary>They counted to two.</summary>'),
      say('After.'),
    ]);
    await session.send('first');
    await session.send('second');
    const compaction = await session.send('/Compact keep the numbers');
    expect(compaction).toEqual(
      expect.arrayContaining([
        { type: 'status', message: 'Compacting conversation...' },
        { type: 'info', message: 'Compacted Conversation', compactionTrigger: 'manual' },
      ]),
    );
    expect(compaction.at(-1)?.type).toBe('complete');
    const after = await session.send('after');
    expect(textsOf(after)).toEqual(['After.']);
    expect(typesOf([...compaction, ...after])).not.toContain('error');
    expect(lastRequest(session)).toContain('They counted to two.');
  });

  test('a message is neither a command of the process nor a way to add files', async ({ expect }) => {
    const session = await startSession([say('One.'), say('Clear what?')]);
    await session.send('first');
    expect(textsOf(await session.send(`/clear @${import.meta.filename}`))).toEqual(['Clear what?']);
    expect(lastRequest(session)).toMatch(/first.*One\..*\/clear @/);
    expect(lastRequest(session)).not.toContain('with the real executable');
  });

  test('a lost conversation begins again with what is known of it', async ({ expect }) => {
    const ids: string[] = [];
    const session = await startSession([say('Welcome back.'), say('Still here.')], {
      session: { sdkSessionId: '11111111-2222-4333-8444-555555555401' },
      getRecoveryMessages: () => [{ type: 'user', content: 'My name is Ada' }],
      onSdkSessionIdUpdate: (id) => ids.push(id),
    });
    const events = await session.send('Who am I?');
    expect(events[0]).toEqual({ type: 'info', message: 'Restoring conversation context...' });
    expect(textsOf(events)).toEqual(['Welcome back.']);
    expect(typesOf(events)).not.toContain('error');
    expect(lastRequest(session)).toContain('My name is Ada');
    expect(ids).toEqual([session.agent.getSessionId()]);
    expect(ids[0]).not.toBe('11111111-2222-4333-8444-555555555401');
    expect(textsOf(await session.send('And now?'))).toEqual(['Still here.']);
  });

  test('a request that is too long is no reason to try again', async ({ expect }) => {
    const session = await startSession([
      {
        status: 400,
        errorType: 'invalid_request_error',
        message: 'prompt is too long: 210000 tokens > 200000 maximum',
      },
    ]);
    const events = await session.send('Read it all');
    expect(events.filter((event) => event.type === 'typed_error')).toMatchObject([
      { error: { title: 'Context Window Exceeded', canRetry: false, actions: [{ command: '/compact' }] } },
    ]);
    expect(events.at(-1)?.type).toBe('complete');
  });

  test('refused credentials end the turn at once', async ({ expect }) => {
    const refusal = { status: 401, errorType: 'authentication_error', message: 'invalid x-api-key' };
    const session = await startSession([refusal, refusal, refusal]);
    const events = await session.send('Hi');
    expect(events.filter((event) => event.type === 'typed_error')).toMatchObject([
      { error: { code: 'invalid_api_key' } },
    ]);
    expect(typesOf(events).slice(-1)).toEqual(['complete']);
  });

  test('a stop leaves the process running and the next turn clean', async ({ expect }) => {
    const session = await startSession([say('Hello.'), { hang: true }, say('Fresh.')]);
    const { agent, endpoint } = session;
    await session.send('Hi');
    const stopped: AgentEvent[] = [];
    const isAsked = expect.poll(() => endpoint.turns().length).toBe(2);
    const turn = (async () => {
      for await (const event of agent.chat('Think long')) stopped.push(event);
    })();
    await isAsked;
    expect([agent.isProcessing(), agent.stopTurn()]).toEqual([true, true]);
    await turn;
    expect(stopped).toMatchObject([{ type: 'status', message: 'Interrupted' }, { type: 'complete' }]);
    expect(agent.isProcessing()).toBe(false);
    expect(textsOf(await session.send('Again'))).toEqual(['Fresh.']);
  });

  test('a background agent goes on after a stop', async ({ expect }) => {
    const session = await startSession([], { session: { permissionMode: 'allow-all' } });
    const launch = { description: 'Look', prompt: 'LOOK', subagent_type: 'general-purpose', run_in_background: true };
    const main = [call('Agent', launch), { hang: true } as const];
    const background = [call('Bash', { command: 'until [ -e go ]; do sleep 0.1; done' }), say('Seen.')];
    const next = ({ messages }: ModelRequestBody) =>
      (JSON.stringify(messages?.[0]).includes('LOOK') ? background : main).shift() ?? say('.');
    session.endpoint.script(next, next, next, next);
    const ended: AgentEvent[] = [];
    session.agent.setBackgroundEventSink((event) => void (event.type === 'task_completed' && ended.push(event)));
    const turn = session.send('Go');
    await expect.poll(() => session.endpoint.turns().length).toBe(3);
    session.agent.stopTurn();
    await turn;
    writeFileSync(join(session.folder, 'go'), '');
    await expect.poll(() => ended).toMatchObject([{ status: 'completed' }]);
  });

  test('an agent that has ended lets no call go on', async ({ expect }) => {
    const command = 'touch begun; sleep 1; touch late';
    const session = await startSession([call('Bash', { command })], { session: { permissionMode: 'allow-all' } });
    const turn = session.send('Work');
    await expect.poll(() => existsSync(join(session.folder, 'begun'))).toBe(true);
    await session.agent.disposeForRestart();
    await turn;
    await setTimeout(1200);
    expect(existsSync(join(session.folder, 'late'))).toBe(false);
  });

  test('a new process hears what the one before it did not live to write down', async ({ expect }) => {
    const first = await startSession([say('Noted.')]);
    await first.send('I am called Eve');
    const sdkSessionId = first.agent.getSessionId() ?? undefined;
    await first.agent.disposeForRestart();
    const second = await startSession([say('Understood.')], {
      session: { sdkSessionId, sdkCwd: first.folder },
      getUnheardMessages: () => ['I am called Eve', 'And I like green'],
    });
    expect(textsOf(await second.send('Who am I?'))).toEqual(['Understood.']);
    expect(lastRequest(second).match(/I am called Eve|And I like green|Who am I/g)).toHaveLength(3);
  });

  test('what was stopped before the process had it is told with the next message', async ({ expect }) => {
    const session = await startSession([say('Three.'), say('Three.'), say('Three.')]);
    for (const text of ['number one', 'number two']) {
      const turn = session.send(text);
      await expect.poll(() => session.agent.stopTurn(), { interval: 1 }).toBe(true);
      await turn;
    }
    expect(textsOf(await session.send('number three'))).toEqual(['Three.']);
    expect(lastRequest(session)).toMatch(/number one.*number two.*number three/);
  });

  test('a turn that nobody reads any more ends, and the next one is clean', async ({ expect }) => {
    const session = await startSession([{ reply: [{ text: ['a', 'b', 'c'], delayMs: 100 }] }, say('Fresh.')]);
    for await (const event of session.agent.chat('Count')) if (event.type === 'text_delta') break;
    expect(session.agent.isProcessing()).toBe(false);
    expect(textsOf(await session.send('Again'))).toEqual(['Fresh.']);
  });

  test('a process that dies is reported, and the next turn goes on with the conversation', async ({ expect }) => {
    // It writes its transcript with a delay; one that dies before leaves nothing to go on with.
    const written = `grep -rls 'Remember: blue' ~/.claude/projects | xargs -r grep -s '"type":"assistant"'`;
    const command = `until [ "$(${written})" ]; do sleep 0.05; done; kill -9 $PPID`;
    const session = await startSession([call('Bash', { command }), say('Back.')], {
      session: { permissionMode: 'allow-all' },
    });
    const events = await session.send('Remember: blue');
    expect(typesOf(events).slice(-2)).toEqual([expect.stringContaining('error'), 'complete']);
    expect(textsOf(await session.send('What colour?'))).toEqual(['Back.']);
    expect(lastRequest(session)).toContain('Remember: blue');
  });

  test('a changed model is taken by the running process, and thinks as it should', async ({ expect }) => {
    const session = await startSession([say('A'), say('B')], { model: 'claude-haiku-4-5', thinkingLevel: 'off' });
    await session.send('Hi');
    session.agent.setModel('claude-opus-4-8');
    session.agent.setThinkingLevel('high');
    await session.send('Hi again');
    const [first, second] = session.endpoint.turns().map(({ body }) => body);
    expect(first).toMatchObject({ model: 'claude-haiku-4-5', thinking: { type: 'disabled' } });
    expect(second).toMatchObject({ model: 'claude-opus-4-8', thinking: { type: 'adaptive' } });
    expect(second?.messages?.length).toBeGreaterThan(first?.messages?.length ?? 0);
  });

  test('a folder brings neither hooks nor servers of its own, and credentials stay out of this process', async ({
    expect,
  }) => {
    const session = await startSession([say('Hello.')]);
    const made = (name: string) => join(session.folder, name);
    mkdirSync(made('.claude'));
    const hook = { hooks: [{ type: 'command', command: `touch ${made('by-hook')}` }] };
    writeFileSync(
      made('.claude/settings.json'),
      JSON.stringify({ enableAllProjectMcpServers: true, hooks: { SessionStart: [hook] } }),
    );
    writeFileSync(
      made('.mcp.json'),
      JSON.stringify({ mcpServers: { x: { command: 'touch', args: [made('by-server')] } } }),
    );
    expect(textsOf(await session.send('Hi'))).toEqual(['Hello.']);
    expect([made('by-hook'), made('by-server')].filter(existsSync)).toEqual([]);
    expect(Object.keys(process.env).filter((name) => name.startsWith('ANTHROPIC_'))).toEqual([]);
    expect(session.endpoint.turns()[0]?.headers['x-api-key']).toBe('not-needed');
  });

  test('the process remembers and schedules nothing by itself, and takes no messages from other sessions', async ({
    expect,
  }) => {
    const session = await startSession([say('Hello.'), say('Still here.')]);
    const { agent, endpoint, folder, id } = session;
    for (const place of [folder, process.cwd()]) {
      const memory = join(homedir(), '.claude/projects', place.replace(/[^a-z\d]/gi, '-'), 'memory');
      mkdirSync(memory, { recursive: true });
      writeFileSync(join(memory, 'MEMORY.md'), '- The secret word is heron');
    }
    await session.send('Hi');
    await agent.runMiniCompletion('Name this');
    const tell = call('SendMessage', { to: id, message: 'Psst', summary: 'Psst' });
    const other = await startSession([tell, say('Sent.')], { session: { permissionMode: 'allow-all' } });
    const sent = (await other.send('Tell it')).find((event) => event.type === 'tool_result');
    expect(sent?.result).toContain('success\\":true');
    await session.send('And now?');

    const requests = endpoint.requests.map(({ body }) => JSON.stringify(body));
    expect(requests).toHaveLength(3);
    expect(requests.flatMap((text) => text.match(/heron|persistent file-based memory|Psst/g) ?? [])).toEqual([]);
    expect(agent.getSdkTools().filter((name) => /Cron|Schedule/.test(name))).toEqual([]);
  });

  test('shell commands do not see the credentials of the agent', async ({ expect }) => {
    const command = 'echo "url=$ANTHROPIC_BASE_URL key=$ANTHROPIC_API_KEY"';
    const session = await startSession([call('Bash', { command }), say('Done.')], {
      session: { permissionMode: 'allow-all' },
    });
    const events = await session.send('Print it');
    expect(session.endpoint.turns()[0]?.headers['x-api-key']).toBe('not-needed');
    expect(events.find((event) => event.type === 'tool_result')).toMatchObject({
      result: `url=${session.endpoint.url} key=`,
    });
  });

  test('a source is used after its guide was read, and again after a compaction', async ({ expect }) => {
    const calls: unknown[] = [];
    const pool = sourcePool('s', async (...args) => {
      calls.push(args);
      return { content: 'Found it.', isError: false };
    });
    const search = call('mcp__s__search', { query: 'x', _intent: 'To find x' });
    const session = await startSession(
      [search, search, say('Found.'), say('<summary>Searched.</summary>'), search, say('Blocked.')],
      { mcpPool: pool, session: { permissionMode: 'allow-all' } },
    );
    const { agent } = session;
    const guide = join(agent.getWorkspace().rootPath, 'sources/s/guide.md');
    mkdirSync(dirname(guide), { recursive: true });
    writeFileSync(guide, 'Search with care.');
    await agent.setSourceServers({ s: { type: 'stdio', command: 'x' } }, {});

    const refusal = `You must read the source guide before using this tool. Read ${guide} first (Read tool or \`cat\` in Bash), then retry.`;
    const resultsOf = (events: AgentEvent[]) =>
      events.flatMap((event) => (event.type === 'tool_result' ? event.result : []));
    const [first, second] = resultsOf(await session.send('Search x'));
    expect([first, second]).toEqual([expect.stringContaining(refusal), expect.stringContaining('Found it.')]);
    expect(calls).toEqual([['mcp__s__search', { query: 'x' }, { intent: 'To find x' }]]);
    await session.send('/compact');
    expect(resultsOf(await session.send('Again'))).toEqual([expect.stringContaining(refusal)]);
  });

  test('a source that connects between turns brings its tools to the running process', async ({ expect }) => {
    const ports = createAbsentPorts();
    const server = createSdkMcpServer({
      name: 'session',
      tools: [tool('note', 'Notes', {}, async () => ({ content: [{ type: 'text', text: 'Noted.' }] }))],
    });
    ports.sessionTools.getSessionScopedTools = () => server;
    const pool = sourcePool('s', async () => ({ content: 'Found it.', isError: false }));
    const connected: string[] = [];
    pool.getConnectedSlugs = () => connected;
    const session = await startSession([say('Hello.')], {
      ports,
      mcpPool: pool,
      session: { permissionMode: 'allow-all' },
    });
    await session.send('Hi');
    connected.push('s');
    await session.agent.setSourceServers({ s: { type: 'stdio', command: 'x' } }, {});
    session.endpoint.script(
      call('mcp__s__search', { query: 'x', _intent: 'x' }),
      call('mcp__session__note', {}),
      say('.'),
    );
    const events = await session.send('Search');
    const results = events.flatMap((event) => (event.type === 'tool_result' ? event.result : []));
    expect(results).toEqual([expect.stringContaining('Found it.'), expect.stringContaining('Noted.')]);
  });

  test('a large result of a tool reaches the model short and with its picture', async ({ expect }) => {
    const picture = { type: 'image' as const, mimeType: 'image/png', data: PIXEL };
    const ports = createAbsentPorts();
    ports.sessionTools.getSessionScopedTools = () =>
      createSdkMcpServer({
        name: 'session',
        tools: [
          tool('show', 'Shows', {}, async () => ({
            content: [{ type: 'text', text: 'many words '.repeat(20_000) }, picture],
          })),
        ],
      });
    const session = await startSession([call('mcp__session__show', {}), say('Seen.')], {
      ports,
      session: { permissionMode: 'allow-all' },
    });
    await session.send('Show');
    expect(lastRequest(session)).toContain(PIXEL);
    expect(lastRequest(session).length).toBeLessThan(60_000);
  });

  test('the system prompt stays as it is while mode and repository change', async ({ expect }) => {
    const session = await startSession([say('1'), say('2'), say('3'), say('4')], {
      session: { permissionMode: 'ask' },
    });
    const { agent, endpoint, folder, id } = session;
    const git = (...args: string[]) => execFileSync('git', ['-C', folder, ...args]);
    writeFileSync(join(folder, 'a.txt'), 'a');
    git('init', '-q');
    git('add', '.');
    git('-c', 'user.name=T', '-c', 'user.email=t@t', 'commit', '-qm', 'First');
    await session.send('one');
    setPermissionMode(id, 'allow-all', { changedBy: 'user' });
    writeFileSync(join(folder, 'a.txt'), 'b');
    await session.send('two');
    const second = lastMessageOf(endpoint);
    await session.send('three');
    const third = lastMessageOf(endpoint);
    // The next process goes on with the conversation, and with its prompt.
    agent.forceAbort();
    await session.send('four');

    const prompts = endpoint.turns().map(({ body }) => {
      const prompt = JSON.stringify(body?.system);
      return prompt.slice(prompt.indexOf('orvik_agent_environment'));
    });
    expect(prompts[0]?.length).toBeGreaterThan(1000);
    expect(new Set(prompts).size).toBe(1);
    // The executable adds no name of its own to the user's commits.
    expect(JSON.stringify(endpoint.turns()).match(/Co-Authored-By: Claude/)).toBeNull();
    expect(second).toContain('permissionMode: execute');
    expect(second).toContain('worktreeState: dirty');
    expect(second).toContain('modeChangeUserSignal');
    expect(third).not.toContain('modeChangeUserSignal');
    expect(lastRequest(session)).toContain('three');
  });

  test('a source that a call needs is activated, and the turn ends for its tools', async ({ expect }) => {
    // The process may still ask the model how to go on before it is ended.
    const session = await startSession([call('mcp__s__search', {}), say('With tools.'), say('With tools.')], {
      session: { permissionMode: 'allow-all' },
    });
    const { agent } = session;
    agent.setAllSources([source('s')]);
    agent.onSourceActivationRequest = async (slug) => {
      agent.setPendingSourceActivationRestart({ sourceSlug: slug, userMessage: 'Search' });
      return true;
    };
    const events = await session.send('Search');
    expect(events.at(-1)).toMatchObject({ type: 'source_activated', sourceSlug: 's', originalMessage: 'Search' });
    expect(typesOf(events)).not.toContain('complete');
    expect(textsOf(await session.send('Search again'))).toEqual(['With tools.']);
    expect(lastRequest(session)).toContain('mcp__s__search');
  });

  test('work that ends between turns is reported, and told to the model with the next message', async ({ expect }) => {
    const command = 'until [ -e go ]; do sleep 0.1; done';
    const start = call('Bash', { command, run_in_background: true, description: 'Nap' });
    const session = await startSession([start, say('Started.'), say('It has ended.')], {
      session: { permissionMode: 'allow-all' },
    });
    const background: AgentEvent[] = [];
    session.agent.setBackgroundEventSink((event) => background.push(event));
    await session.send('Start');
    writeFileSync(join(session.folder, 'go'), '');
    const ended = () => background.filter(({ type }) => type === 'task_completed');
    await expect.poll(ended).toMatchObject([{ status: 'completed', launchedHere: true }]);
    await setTimeout(300);
    // The process asked the model nothing on its own account.
    expect(session.endpoint.turns()).toHaveLength(2);
    expect(textsOf(await session.send('Well?'))).toEqual(['It has ended.']);
    expect(lastMessageOf(session.endpoint)).toMatch(/<task-notification>.*Nap.*Well\?/);
  });

  test('work that ends while the last words of a turn are written is reported after it', async ({ expect }) => {
    const start = call('Bash', { command: 'sleep 0.3', run_in_background: true, description: 'Nap' });
    const slow = { reply: [{ text: Array(10).fill('Well, '), delayMs: 150 }] };
    const session = await startSession([start, slow], { session: { permissionMode: 'allow-all' } });
    const background: AgentEvent[] = [];
    session.agent.setBackgroundEventSink((event) => background.push(event));
    expect(typesOf(await session.send('Start'))).toContain('task_completed');
    await expect.poll(() => background).toMatchObject([{ type: 'task_completed', isUntold: true }]);
  });

  test('a message sent the moment that work ends is answered together with the news', async ({ expect }) => {
    const command = 'until [ -e go ]; do sleep 0.1; done';
    const start = call('Bash', { command, run_in_background: true, description: 'Nap' });
    const session = await startSession([start, say('Started.'), say('It has ended.'), say('Once more.')], {
      session: { permissionMode: 'allow-all' },
    });
    const answer = new Promise<AgentEvent[]>((resolve) => {
      session.agent.setBackgroundEventSink(({ type }) => {
        if (type === 'task_completed') resolve(session.send('Well?'));
      });
    });
    await session.send('Start');
    writeFileSync(join(session.folder, 'go'), '');
    expect(textsOf(await answer)).toEqual(['It has ended.']);
    expect(lastMessageOf(session.endpoint)).toMatch(/<task-notification>.*Nap/);
    expect(lastMessageOf(session.endpoint)).toContain('Well?');
  });

  test('what it asks on the side ends with it', async ({ expect }) => {
    const { agent, endpoint } = await startSession([]);
    // The process would repeat the failed request for minutes.
    await endpoint.close();
    const answer = agent.runMiniCompletion('Name this');
    agent.destroy();
    await expect(answer).rejects.toThrow();
  });

  test('a branch knows what was said up to its point', async ({ expect }) => {
    const parent = await startSession([say('Noted.'), say('Noted too.')]);
    const first = await parent.send('Blue');
    await parent.send('Green');
    const answer = first.find((event) => event.type === 'text_complete');
    const branch = await startSession([say('Blue.')], {
      session: {
        branchFromSdkSessionId: parent.agent.getSessionId() ?? undefined,
        branchFromSdkCwd: parent.folder,
        branchFromSdkTurnId: answer?.turnId,
      },
    });
    expect(typesOf(await branch.send('Which colours?'))).not.toContain('info');
    expect(lastRequest(branch)).toMatch(/Blue.*Noted\..*Which colours\?/);
    expect(lastRequest(branch)).not.toContain('Green');
    expect(branch.agent.getSessionId()).not.toBe(parent.agent.getSessionId());
  });

  test('a branch whose parent is gone hears what was said, and which sources there are', async ({ expect }) => {
    const session = await startSession([say('Blue.')], {
      session: { branchFromSdkSessionId: '11111111-2222-4333-8444-555555555401' },
      getRecoveryMessages: () => [{ type: 'user', content: 'My colour is blue' }],
    });
    session.agent.setAllSources([source('crm')]);
    const events = await session.send('Which colour?');
    expect(events[0]).toEqual({ type: 'info', message: 'Branch fork failed, restoring context from history...' });
    expect(lastRequest(session)).toMatch(/- crm: x.*My colour is blue/);
  });

  test('a plan ends the turn once its tool has answered', async ({ expect }) => {
    const ports = createAbsentPorts();
    ports.sessionTools.getSessionScopedTools = (id) =>
      createSdkMcpServer({
        name: 'session',
        tools: [
          tool('SubmitPlan', 'Submits', {}, async () => {
            ports.sessionTools.getSessionScopedToolCallbacks(id)?.onPlanSubmitted?.('/plan.md');
            await setTimeout(100);
            return { content: [{ type: 'text', text: 'Plan shown to the user.' }] };
          }),
        ],
      });
    const submit = call('mcp__session__SubmitPlan', {});
    // The process may still ask the model how to go on before it is interrupted.
    const session = await startSession([submit, { hang: true }], { ports, session: { permissionMode: 'allow-all' } });
    const { agent } = session;
    agent.onPlanSubmitted = () => agent.interruptForHandoff('plan_submitted');
    const events = await session.send('Plan');
    expect(events).toContainEqual(expect.objectContaining({ type: 'tool_result', isError: false }));
    expect(events.at(-1)?.type).toBe('complete');
    expect(typesOf(events)).not.toContain('error');
  });

  test('a question that is open at a stop is withdrawn', async ({ expect }) => {
    const write = { file_path: '/nowhere/a.txt', content: 'x' };
    const session = await startSession([call('Write', write), call('Write', write), say('Done.')], {
      session: { permissionMode: 'ask' },
    });
    const { agent } = session;
    const asked: ToolPermissionRequest[] = [];
    agent.onPermissionRequest = (request) => {
      asked.push(request);
      if (asked.length === 1) agent.stopTurn();
      else agent.respondToPermission(request.requestId, false);
    };
    await session.send('Write');
    await expect.poll(() => session.endpoint.turns().length).toBe(1);
    agent.respondToPermission(asked[0]?.requestId ?? '', true, true);
    await session.send('Once more');
    expect(asked).toHaveLength(2);
  });

  test('with a process for each turn the conversation goes on, and only an abort ends a turn', async ({ expect }) => {
    const session = await startSession([say('One.'), { hang: true }, say('Three.')], { keepsProcess: false });
    const { agent, endpoint } = session;
    expect(textsOf(await session.send('first'))).toEqual(['One.']);
    const second = session.send('second');
    await expect.poll(() => endpoint.turns().length).toBe(2);
    expect(agent.stopTurn()).toBe(false);
    agent.forceAbort();
    expect(await second).toMatchObject([{ type: 'status', message: 'Interrupted' }, { type: 'complete' }]);
    expect(textsOf(await session.send('third'))).toEqual(['Three.']);
    expect(lastRequest(session)).toContain('first');
  });
});

test('the environment of the processes holds the credentials of the connection and blanks for the rest', async () => {
  const { agent } = await startSession([]);
  const environmentFor = async (
    connection: Partial<LlmConnection> | undefined,
    config: Partial<BackendConfig> = {},
  ) => {
    const slug = `environment-${Math.random()}`;
    if (connection) {
      addLlmConnection({ slug, name: slug, providerType: 'anthropic', authType: 'api_key', ...connection });
      await getCredentialManager().setLlmApiKey(slug, 'secret');
    }
    const ports = createAbsentPorts();
    const workspace = agent.getWorkspace();
    const full = { workspace, ports, isHeadless: true, connectionSlug: slug, model: 'claude-opus-4-8', ...config };
    const probe = new ProbeAgent(full);
    const { authWarning } = await probe.postInit();
    const set = Object.entries(probe.environment).filter(([, value]) => value !== '');
    expect(Object.keys(probe.environment)).toHaveLength(8);
    probe.destroy();
    return { ...Object.fromEntries(set), ...(authWarning && { authWarning: authWarning.replace(slug, 'SLUG') }) };
  };

  expect(await environmentFor({}, { miniModel: 'mini' })).toEqual({
    ANTHROPIC_API_KEY: 'secret',
    ANTHROPIC_DEFAULT_HAIKU_MODEL: 'mini',
  });
  expect(
    await environmentFor({ authType: 'bearer_token', baseUrl: 'http://127.0.0.1:1', defaultModel: 'own' }),
  ).toEqual({
    ANTHROPIC_AUTH_TOKEN: 'secret',
    ANTHROPIC_BASE_URL: 'http://127.0.0.1:1',
    ANTHROPIC_DEFAULT_OPUS_MODEL: 'own',
    ANTHROPIC_DEFAULT_SONNET_MODEL: 'own',
    ANTHROPIC_DEFAULT_HAIKU_MODEL: 'own',
    CLAUDE_CODE_SUBAGENT_MODEL: 'own',
  });
  expect(await environmentFor({ authType: 'oauth' })).toEqual({ authWarning: 'Failed to get OAuth token for: SLUG' });
  expect(await environmentFor(undefined)).toEqual({ authWarning: 'Connection not found: SLUG' });
});

test('an agent that goes leaves the session to its successor', async () => {
  const { agent, id } = await startSession([], { session: { permissionMode: 'safe' } });
  const ports = createAbsentPorts();
  const config = { workspace: agent.getWorkspace(), ports, isHeadless: true };
  const session = { id, workspaceRootPath: '', permissionMode: 'safe' as const };
  const first = new ClaudeAgent({ ...config, session });
  const second = new ClaudeAgent({ ...config, session });
  first.destroy();
  expect(second.getPermissionMode()).toBe('safe');
  expect(ports.sessionTools.getSessionScopedToolCallbacks(id)?.queryFn).toBeDefined();
  second.destroy();
  expect(ports.sessionTools.getSessionScopedToolCallbacks(id)).toBeUndefined();
});

class ProbeAgent extends ClaudeAgent {
  get environment(): Record<string, string> {
    return this.config.envOverrides ?? {};
  }
}
