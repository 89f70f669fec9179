/*
 * Runs a server core inside the current process for tests and benchmarks, with a workspace, a
 * connected client and either a scripted agent or the real Claude agent. The start settles the
 * configuration first, then builds the server around a session manager that creates the chosen
 * agent, then connects the client. The caller steers scripted agents through the shared `script`
 * and reads what happened from `events`, `agents` and `logs`, which fill up as the server works.
 * `dispose` takes it down in the opposite order, clients first.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { type BootstrapServerOptions, bootstrapServer, type ServerInstance } from '@orvik/server-core/bootstrap/server';
import type { ServerPlatform } from '@orvik/server-core/runtime/platform';
import { SessionCore } from '@orvik/server-core/sessions/core';
import { SessionManager } from '@orvik/server-core/sessions/SessionManager';
import { WsRpcClient, type WsRpcClientOptions } from '@orvik/server-core/transport/client';
import { openNodeSocket } from '@orvik/server-core/transport/node-socket';
import type { BackendConfig } from '@orvik/shared/agent/backend/types';
import { ClaudeAgent } from '@orvik/shared/agent/claude-agent';
import { addLlmConnection } from '@orvik/shared/config/llm-storage';
import { addWorkspace, clearAllConfig, ensureConfigDir, getWorkspaces, saveConfig } from '@orvik/shared/config/storage';
import type { Workspace } from '@orvik/shared/config/stored-config';
import { getCredentialManager } from '@orvik/shared/credentials/manager';
import { createAbsentPorts, type Ports } from '@orvik/shared/ports/ports';
import type { SessionEvent } from '@orvik/shared/protocol/session-events';
import { DEFAULT_WORKSPACES_DIR } from '@orvik/shared/workspaces/paths';
import { enterCleanEnvironment } from './clean-env.ts';
import { type AgentScript, ScriptedAgent } from './scripted-agent.ts';

export interface HeadlessServerOptions {
  /** Address of a model endpoint. With it the real Claude agent answers, else a scripted one. */
  modelUrl?: string | undefined;
  /**
   * Laid over the defaults field by field: a given `turns` replaces the empty list and leaves
   * `steering` at "accept".
   */
  script?: Partial<AgentScript> | undefined;
  /**
   * Ports left out here stay absent ones.
   */
  ports?: Partial<Ports> | undefined;
  /** Goes on with what the last server left, instead of an empty configuration folder. */
  isRestart?: boolean | undefined;
  /** Laid over what this function chooses. */
  bootstrap?: Partial<BootstrapServerOptions> | undefined;
}

/** A server core in this process, with a workspace and a client in it. */
export interface HeadlessServer {
  server: ServerInstance;
  workspace: Workspace;
  client: WsRpcClient;
  /** What the first client was told about sessions. */
  events: SessionEvent[];
  /**
   * The same object that the scripted agents are given, so a test can set new turns while the
   * server runs.
   */
  script: AgentScript;
  /** Scripted agents, oldest first. */
  agents: ScriptedAgent[];
  /** Log lines, each after its level: "warn: ...". */
  logs: string[];
  /** A further client; ended with the server. */
  connect(options?: WsRpcClientOptions): WsRpcClient;
  /**
   * Ends the clients and then the server; the configuration folder stays, ready for a start with
   * `isRestart`.
   */
  dispose(): Promise<void>;
}

/** One at a time in a test file: its configuration folder takes one server. */
export async function startHeadlessServer(options: HeadlessServerOptions = {}): Promise<HeadlessServer> {
  // Comes before the rest, so that the server and the real agent start from the cleaned variables.
  if (options.modelUrl) enterCleanEnvironment();
  // A restart takes the first stored workspace. Without one, or without `isRestart`, the
  // configuration is cleared and made anew.
  const [known] = options.isRestart ? getWorkspaces() : [];
  const workspace = known ?? (await createEmptyConfig());
  // Left out on a restart, which keeps the connection stored by the start before.
  if (options.modelUrl && !options.isRestart) await addTestConnection(options.modelUrl);

  const script: AgentScript = {
    turns: [],
    onAbort: 'end',
    steering: 'accept',
    postInit: { authInjected: true },
    miniAnswers: [],
    ...options.script,
  };
  // Stays empty with `modelUrl`, since the real agents are not recorded.
  const agents: ScriptedAgent[] = [];
  const createScriptedAgent = (config: BackendConfig) => {
    const agent = new ScriptedAgent(config, script);
    agents.push(agent);
    return agent;
  };
  const createClaudeAgent = options.modelUrl ? (config: BackendConfig) => new ClaudeAgent(config) : createScriptedAgent;

  const logs: string[] = [];
  // One set of ports for both the server and the session core, so that a test's replacement
  // reaches the two alike.
  const ports = { ...createAbsentPorts(), ...options.ports };
  const server = await bootstrapServer({
    ports,
    platform: createTestPlatform(logs),
    createSessionManager: ({ logger: log }) => new SessionManager(new SessionCore({ ports, createClaudeAgent, log })),
    serverToken: randomUUID(),
    rpcHost: '127.0.0.1',
    rpcPort: 0,
    ...options.bootstrap,
  });

  const clients: WsRpcClient[] = [];
  // The caller's options come last and can replace the token, the workspace or the way a socket is
  // opened.
  const connect = (clientOptions: WsRpcClientOptions = {}) => {
    const client = new WsRpcClient(`${server.protocol}://127.0.0.1:${server.port}`, {
      token: server.token,
      workspaceId: workspace.id,
      openSocket: openNodeSocket,
      ...clientOptions,
    });
    clients.push(client);
    client.connect();
    return client;
  };
  const client = connect();
  const events: SessionEvent[] = [];
  // Listens before the first await after connecting, so no event can slip by in between.
  client.on('session:event', (event) => events.push(event));
  // Its answer shows that the connection works, so the caller gets a client that is ready.
  await client.invoke('server:homeDir');

  return {
    server,
    workspace,
    client,
    events,
    script,
    agents,
    logs,
    connect,
    async dispose() {
      // Includes the clients that a test opened through `connect`. Their sockets close later,
      // hence the polling every 5 ms until the server counts none.
      for (const each of clients) each.destroy();
      // With nobody connected the server needs no notice.
      while (server.wsServer.getConnectedClientCount() > 0) await new Promise((resolve) => setTimeout(resolve, 5));
      await server.stop();
    },
  };
}

async function createEmptyConfig(): Promise<Workspace> {
  // Clearing must come before the folder is made and the empty configuration saved, or it would
  // remove them again.
  await clearAllConfig();
  ensureConfigDir();
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  return addWorkspace({ name: 'Test', rootPath: join(DEFAULT_WORKSPACES_DIR, 'test') });
}

async function addTestConnection(baseUrl: string): Promise<void> {
  const slug = 'test';
  // The key is stored under the slug of the connection, which ties the two together.
  await getCredentialManager().setLlmApiKey(slug, 'test-key');
  addLlmConnection({
    slug,
    name: 'Test',
    providerType: 'anthropic',
    authType: 'api_key_with_endpoint',
    baseUrl,
    models: ['claude-opus-4-8'],
    defaultModel: 'claude-opus-4-8',
    createdAt: Date.now(),
  });
}

function createTestPlatform(logs: string[]): ServerPlatform {
  const write =
    (level: string) =>
    (...values: unknown[]) => {
      // `warn('lost', 3)` becomes "warn: lost 3". Plain objects come out as "[object Object]", so
      // tests can match only their surrounding text.
      logs.push(`${level}: ${values.map(String).join(' ')}`);
    };
  const logger = { debug: write('debug'), info: write('info'), warn: write('warn'), error: write('error') };
  return { appVersion: '0.0.0-test', isDebugMode: false, logger };
}
