import { formatPreferencesForPrompt } from '../../config/preferences.ts';
import type { Workspace } from '../../config/stored-config.ts';
import { formatStableGitDeveloperContext, formatVolatileGitDeveloperContext } from '../../prompts/git-context.ts';
import { getDateTimeContext, getWorkingDirectoryContext } from '../../prompts/turn-context.ts';
import { getSessionDataPath, getSessionPath, getSessionPlansPath } from '../../sessions/paths.ts';
import { isLocalMcpEnabled } from '../../workspaces/storage.ts';
import type { AgentSessionConfig, BackendConfig } from '../backend/types.ts';
import { formatSessionState } from '../mode-manager.ts';

interface PromptBuilderConfig {
  workspace?: Workspace | undefined;
  /** The record that the agent itself updates: the builder sees a changed working directory at once. */
  session?: AgentSessionConfig | undefined;
  debugMode?: BackendConfig['debugMode'];
  systemPromptPreset?: string | undefined;
}

/** Folders other than the session's own. */
interface ContextBuildOptions {
  plansFolderPath?: string | undefined;
  dataFolderPath?: string | undefined;
}

/**
 * Builds the blocks that go with every user message. The stable ones are the same on each turn and may stand in the
 * cached part of a conversation; the volatile ones must not.
 */
export class PromptBuilder {
  readonly #config: PromptBuilderConfig;
  #pinnedPreferences: string | undefined;
  #stableDeveloperContext: { workingDirectory: string | undefined; value: Promise<string | undefined> } | undefined;

  constructor(config: PromptBuilderConfig) {
    this.#config = { ...config };
  }

  /** Call it once per turn, as it builds the volatile parts. */
  async buildContextParts(options: ContextBuildOptions = {}, sourceState?: string): Promise<string[]> {
    return [...(await this.buildVolatileContextParts(options, sourceState)), ...(await this.buildStableContextParts())];
  }

  /** Call it once per turn: the news that the user changed the mode is told only in the first result. */
  async buildVolatileContextParts(options: ContextBuildOptions = {}, sourceState?: string): Promise<string[]> {
    const root = this.getWorkspaceRootPath();
    const sessionId = this.#config.session?.id || `temp-${Date.now()}`;
    const parts = [
      getDateTimeContext(),
      formatSessionState(sessionId, {
        plansFolderPath: options.plansFolderPath ?? getSessionPlansPath(root, sessionId),
        dataFolderPath: options.dataFolderPath ?? getSessionDataPath(root, sessionId),
        consumeModeChangeUserSignal: true,
      }),
      sourceState,
      await formatVolatileGitDeveloperContext(this.#selectedWorkingDirectory),
    ];
    return parts.flatMap((part) => part || []);
  }

  async buildStableContextParts(): Promise<string[]> {
    const parts = [
      this.#formatWorkspaceCapabilities(),
      this.#formatWorkingDirectory(),
      await this.#getStableDeveloperContext(),
    ];
    return parts.flatMap((part) => part || []);
  }

  /** The user's preferences as they were when first asked for. */
  formatPreferences(forceRefresh = false): string {
    if (forceRefresh || !this.#pinnedPreferences) this.#pinnedPreferences = formatPreferencesForPrompt();
    return this.#pinnedPreferences;
  }

  clearPinnedPreferences(): void {
    this.#pinnedPreferences = undefined;
  }

  clearDeveloperContextCache(): void {
    this.#stableDeveloperContext = undefined;
  }

  setWorkspace(workspace: Workspace | undefined): void {
    this.#config.workspace = workspace;
    this.clearDeveloperContextCache();
  }

  setSession(session: AgentSessionConfig | undefined): void {
    this.#config.session = session;
    this.clearDeveloperContextCache();
  }

  getWorkspaceRootPath(): string {
    return this.#config.workspace?.rootPath ?? '';
  }

  isDebugMode(): boolean {
    return this.#config.debugMode?.enabled ?? false;
  }

  getSystemPromptPreset(): string {
    return this.#config.systemPromptPreset ?? 'default';
  }

  get #selectedWorkingDirectory(): string | undefined {
    return this.#config.session?.workingDirectory;
  }

  #formatWorkspaceCapabilities(): string {
    const localMcp = isLocalMcpEnabled(this.getWorkspaceRootPath())
      ? 'enabled (stdio subprocess servers supported)'
      : 'disabled (only HTTP/SSE servers)';
    return `<workspace_capabilities>\nlocal-mcp: ${localMcp}\n</workspace_capabilities>`;
  }

  #formatWorkingDirectory(): string {
    const { session } = this.#config;
    const selected = this.#selectedWorkingDirectory;
    const sessionFolder = session?.id ? getSessionPath(this.getWorkspaceRootPath(), session.id) : undefined;
    return getWorkingDirectoryContext(selected || sessionFolder, {
      isSessionRoot: !selected,
      shellDirectory: session?.sdkCwd,
    });
  }

  /** Stays as first built, so that the conversation's cached part stays valid. */
  #getStableDeveloperContext(): Promise<string | undefined> {
    const workingDirectory = this.#selectedWorkingDirectory;
    const cached = this.#stableDeveloperContext;
    if (cached?.workingDirectory === workingDirectory && cached) return cached.value;
    const value = formatStableGitDeveloperContext(workingDirectory);
    this.#stableDeveloperContext = { workingDirectory, value };
    return value;
  }
}
