import type { McpSdkServerConfigWithInstance } from '@anthropic-ai/claude-agent-sdk';
import type { SummarizeCallback } from '../utils/large-response-types.ts';

/** Outside services and folders that agents may use. Slugs name a source within its workspace. */
export interface SourcesPort {
  /** Null when the source is missing or unreadable; throws for an unsafe slug. */
  loadSource(workspaceRootPath: string, slug: string): LoadedSource | null;
  /** Null when there is none; may throw. */
  loadSourceConfig(workspaceRootPath: string, slug: string): FolderSourceConfig | null;
  loadSourceGuide(workspaceRootPath: string, slug: string): SourceGuide | null;
  loadAllSources(workspaceRootPath: string): LoadedSource[];
  loadWorkspaceSources(workspaceRootPath: string): LoadedSource[];
  /** In the order of the slugs; unknown ones are left out. */
  getSourcesBySlugs(workspaceRootPath: string, slugs: readonly string[]): LoadedSource[];
  isSourceUsable(source: LoadedSource): boolean;
  sourceNeedsAuthentication(source: LoadedSource): boolean;
  /** False when the source is missing. */
  markSourceAuthenticated(workspaceRootPath: string, slug: string): boolean;
  sourceNeedsIconDownload(workspaceRootPath: string, slug: string, config: FolderSourceConfig): boolean;
  /** Resolves to the written file, or to null. */
  downloadSourceIcon(workspaceRootPath: string, slug: string, iconUrl: string): Promise<string | null>;
  /** A source that can't be offered stands in `errors`. */
  buildServersFromSources(
    sources: readonly LoadedSource[],
    sessionPath?: string,
    tokenRefresher?: TokenRefresher,
    summarize?: SummarizeCallback,
  ): Promise<SourceServers>;
  /** Both getters are asked at every call. Undefined where no session can have sources. */
  buildMcpSourceToolCallbacks(
    getPool: () => McpClientPool | undefined,
    getEnabledSourceSlugs: () => readonly string[] | undefined,
  ): McpSourceCallbacks | undefined;
  /** Connects to a remote server and checks its tools. Rejects for an address that can't be parsed. */
  validateMcpConnection(server: { mcpUrl: string; mcpAccessToken?: string | undefined }): Promise<McpValidationResult>;
  createPool(options: McpClientPoolOptions): McpClientPool;
  createTokenRefresher(options?: { log?: (line: string) => void }): TokenRefresher;
}

/** The stored record of a source, `sources/<slug>/config.json`. */
export interface FolderSourceConfig {
  id: string;
  name: string;
  slug: string;
  enabled: boolean;
  provider: string;
  type: 'mcp' | 'api' | 'local';
  mcp?: McpSourceConfig | undefined;
  api?: ApiSourceConfig | undefined;
  local?: { path: string; format?: string | undefined } | undefined;
  tagline?: string | undefined;
  /** An emoji or an address. */
  icon?: string | undefined;
  brand?: { color?: unknown } | undefined;
  isAuthenticated?: boolean | undefined;
  connectionStatus?: string | undefined;
  connectionError?: string | undefined;
  lastTestedAt?: number | undefined;
  createdAt?: number | undefined;
  updatedAt?: number | undefined;
}

export interface McpSourceConfig {
  transport?: 'http' | 'sse' | 'stdio' | undefined;
  url?: string | undefined;
  authType?: 'oauth' | 'bearer' | 'none' | undefined;
  clientId?: string | undefined;
  command?: string | undefined;
  args?: string[] | undefined;
  env?: Record<string, string> | undefined;
  headers?: Record<string, string> | undefined;
  /** Headers whose values the credential store holds. */
  headerNames?: string[] | undefined;
}

export interface ApiSourceConfig {
  baseUrl: string;
  authType: 'bearer' | 'header' | 'query' | 'basic' | 'oauth' | 'none';
  headerName?: string | undefined;
  headerNames?: string[] | undefined;
  queryParam?: string | undefined;
  authScheme?: string | undefined;
  defaultHeaders?: Record<string, string> | undefined;
}

export interface SourceGuide {
  /** The whole text of `guide.md`. */
  raw: string;
  scope?: string | undefined;
  guidelines?: string | undefined;
  context?: string | undefined;
  apiNotes?: string | undefined;
  cache?: unknown;
}

export interface LoadedSource {
  config: FolderSourceConfig;
  guide: SourceGuide | null;
  folderPath: string;
  workspaceRootPath: string;
  workspaceId: string;
  iconPath?: string | undefined;
}

/** How to start or reach an MCP server. */
export type SourceServerConfig =
  | {
      type: 'stdio';
      command: string;
      args?: string[] | undefined;
      env?: Record<string, string> | undefined;
    }
  | { type: 'http' | 'sse'; url: string; headers?: Record<string, string> | undefined };

/** An in-process tool server over a web API. */
export type ApiSourceServer = McpSdkServerConfigWithInstance;

/** By source slug. */
export type McpServerMap = Record<string, SourceServerConfig>;

export interface SourceServers {
  mcpServers: McpServerMap;
  apiServers: Record<string, ApiSourceServer>;
  errors: { sourceSlug: string; error: string }[];
}

export interface McpValidationResult {
  success: boolean;
  error?: string | undefined;
  /** Set on every failure that the check itself found. */
  errorType?: 'failed' | 'needs-auth' | 'invalid-schema' | 'pending' | 'unknown' | undefined;
  serverInfo?: { name: string; version: string } | undefined;
  /** Names of the server's tools. */
  tools?: string[] | undefined;
  /** Properties whose names a model's tool interface refuses. */
  invalidProperties?: { toolName: string; propertyPath: string; propertyKey: string }[] | undefined;
}

/** The live connections of one agent to its sources. */
export interface McpClientPool {
  /** Connects and disconnects until exactly the given sources are there; resolves to the slugs that failed. */
  sync(mcpServers: McpServerMap, apiServers: Record<string, ApiSourceServer>): Promise<string[]>;
  /** In the order in which they connected. */
  getConnectedSlugs(): string[];
  getTools(slug: string): SourceTool[];
  /** Never rejects: a failure is an error result. */
  callTool(
    proxyName: string,
    args: Record<string, unknown>,
    options?: { intent?: string | undefined; signal?: AbortSignal | undefined },
  ): Promise<SourceToolResult>;
  getSourceFeatures(slug: string): SourceFeatures | undefined;
  setSummarizeCallback(summarize: SummarizeCallback): void;
  disconnectAll(): Promise<void>;
}

export interface McpClientPoolOptions {
  debug?: ((line: string) => void) | undefined;
  workspaceRootPath?: string | undefined;
  /** Where media and large results are saved. */
  sessionPath?: string | undefined;
}

export interface SourceTool {
  name: string;
  description?: string | undefined;
  inputSchema?: Record<string, unknown> | undefined;
}

export interface SourceToolResult {
  content: string;
  isError: boolean;
  sourceSlug?: string | undefined;
}

/** What a connected MCP source offers beyond tools; each member only when known. */
export interface SourceFeatures {
  instructions?: string | undefined;
  resources?: SourceFeatureCount | undefined;
  resourceTemplates?: SourceFeatureCount | undefined;
  prompts?: SourceFeatureCount | undefined;
}

export interface SourceFeatureCount {
  /** On the first page. */
  count: number;
  /** There are further pages. */
  more: boolean;
}

/** Renews the access tokens of a session's sources and remembers for a while which ones failed. */
export interface TokenRefresher {
  getSourcesNeedingRefresh(sources: readonly LoadedSource[]): Promise<LoadedSource[]>;
  refreshSources(
    sources: readonly LoadedSource[],
  ): Promise<{ refreshed: LoadedSource[]; failed: { source: LoadedSource; reason: string }[] }>;
  clearCooldown(slug: string): void;
}

/** Resources and prompts of a session's MCP sources. Each operation rejects for a source that is not enabled. */
export interface McpSourceCallbacks {
  listResources(slug: string): Promise<Record<string, unknown>>;
  readResource(slug: string, uri: string): Promise<string>;
  listPrompts(slug: string): Promise<Record<string, unknown>>;
  getPrompt(slug: string, name: string, args?: Record<string, string>): Promise<string>;
}

export const noSources: SourcesPort = {
  loadSource: () => null,
  loadSourceConfig: () => null,
  loadSourceGuide: () => null,
  loadAllSources: () => [],
  loadWorkspaceSources: () => [],
  getSourcesBySlugs: () => [],
  isSourceUsable: () => false,
  sourceNeedsAuthentication: () => false,
  markSourceAuthenticated: () => false,
  sourceNeedsIconDownload: () => false,
  downloadSourceIcon: async () => null,
  buildServersFromSources: async (sources) => ({
    mcpServers: {},
    apiServers: {},
    errors: sources.map((source) => ({ sourceSlug: source.config.slug, error: UNAVAILABLE })),
  }),
  buildMcpSourceToolCallbacks: () => undefined,
  validateMcpConnection: async () => ({ success: false, errorType: 'failed', error: UNAVAILABLE }),
  createPool: () => emptyPool,
  createTokenRefresher: () => idleTokenRefresher,
};

const UNAVAILABLE = 'Sources are not available.';

const emptyPool: McpClientPool = {
  sync: async (mcpServers, apiServers) => [...Object.keys(mcpServers), ...Object.keys(apiServers)],
  getConnectedSlugs: () => [],
  getTools: () => [],
  callTool: async () => ({ content: UNAVAILABLE, isError: true }),
  getSourceFeatures: () => undefined,
  setSummarizeCallback: () => {},
  disconnectAll: async () => {},
};

const idleTokenRefresher: TokenRefresher = {
  getSourcesNeedingRefresh: async () => [],
  refreshSources: async (sources) => ({
    refreshed: [],
    failed: sources.map((source) => ({ source, reason: UNAVAILABLE })),
  }),
  clearCooldown: () => {},
};
