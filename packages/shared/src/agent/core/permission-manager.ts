/*
 * Answers for one session what its permission mode says of a tool call or command, and keeps the
 * approvals the user gave. The mode lives in the mode manager under the session id and is read
 * anew for each question, so a change made elsewhere counts at once. Approved commands and domains
 * sit in two sets of this object. The mode checks don't consult them, so a caller has to combine
 * both answers.
 */
import { createLogger } from '../../utils/debug.ts';
import { parseSimpleCommand } from '../bash-validator/read-only.ts';
import {
  cyclePermissionMode,
  getPermissionMode,
  resolveEffectivePermissionMode,
  setPermissionMode,
} from '../mode-manager.ts';
import type { PermissionMode } from '../mode-types.ts';
import { isApiEndpointAllowed, rulesFor } from '../permissions-merge.ts';
import type { PermissionsContext } from '../permissions-types.ts';
import { formatBashRejectionMessage, getShellRejection } from '../rejection-guidance.ts';
import { shouldAllowToolInMode, type ToolGateResult } from '../tool-gate.ts';
import type { GatePorts, RememberEntry, RememberedApprovals, ToolInput } from './pre-tool-use-types.ts';
import { isDangerousArgv } from './remember-keys.ts';

export interface PermissionManagerConfig {
  workspaceId: string;
  /** The session whose mode counts. */
  sessionId: string;
  workingDirectory?: string | undefined;
  plansFolderPath?: string | undefined;
  dataFolderPath?: string | undefined;
  ports?: Pick<GatePorts, 'sessionTools' | 'sources'> | undefined;
}

const log = createLogger('permissions');

/**
 * One agent's view of its session's mode, and the approvals that "always allow" answers leave behind. These live in
 * memory only, as long as the agent.
 */
export class PermissionManager implements RememberedApprovals {
  readonly #config: PermissionManagerConfig;
  readonly #permissionsContext: PermissionsContext;
  readonly #commands = new Set<string>();
  readonly #domains = new Set<string>();

  constructor(config: PermissionManagerConfig) {
    // A copy, since the update methods write to it and must not change the caller's object.
    this.#config = { ...config };
    this.#permissionsContext = { workspaceRootPath: config.workingDirectory ?? '' };
  }

  getPermissionMode(): PermissionMode {
    return getPermissionMode(this.#config.sessionId);
  }

  setPermissionMode(mode: PermissionMode): void {
    setPermissionMode(this.#config.sessionId, mode);
  }

  cyclePermissionMode(enabled?: readonly PermissionMode[]): PermissionMode {
    return cyclePermissionMode(this.#config.sessionId, enabled);
  }

  /** What the current mode says of a tool call, before anybody is asked. */
  evaluateToolCall(toolName: string, input: ToolInput): ToolGateResult {
    const { sessionId, plansFolderPath, dataFolderPath, workingDirectory, ports } = this.#config;
    const mode = this.#effectiveMode();
    const result = shouldAllowToolInMode(toolName, input, mode, {
      plansFolderPath,
      dataFolderPath,
      workingDirectory,
      permissionsContext: this.#permissionsContext,
      ports,
    });
    if (result.allowed) log.debug('Tool allowed', { sessionId, mode, toolName });
    else log.warn('Tool blocked', { sessionId, mode, toolName, reason: result.reason });
    return result;
  }

  /** The refusal text of a shell command, if the current mode refuses it. */
  checkBashCommand(command: string): string | undefined {
    // Only 'safe' refuses here. Undefined in another mode doesn't mean that the command may run
    // unasked; requiresBashPermission answers that for 'ask'.
    if (this.#effectiveMode() !== 'safe') return undefined;
    const rules = rulesFor(this.#permissionsContext);
    const rejection = getShellRejection(command, rules, this.#config.workingDirectory);
    return rejection && formatBashRejectionMessage(rejection, rules);
  }

  requiresBashPermission(command: string): boolean {
    if (this.#effectiveMode() !== 'ask') return false;
    const argv = parseSimpleCommand(command);
    // What cannot be read as one simple command, such as 'ls | head', needs a question, and so
    // does a dangerous one such as 'rm x'. 'git status' is neither and needs none.
    return !argv || isDangerousArgv(argv);
  }

  /** By the rules of Explore, whatever the mode. */
  isApiEndpointAllowed(method: string, path: string): boolean {
    return isApiEndpointAllowed(method, path, rulesFor(this.#permissionsContext));
  }

  getBaseCommand(command: string): string {
    // Takes the first word after an optional sudo, split at white space and not parsed as shell:
    // 'sudo  apt install x' gives 'apt', and an empty command gives an empty string.
    return /^(?:sudo\s+)?(\S+)/.exec(command.trim())?.[1] ?? '';
  }

  updateWorkingDirectory(path: string): void {
    this.#config.workingDirectory = path;
    // Has to change together with the config's path, or the gate would get one folder as working
    // directory and another for its rules.
    this.#permissionsContext.workspaceRootPath = path;
  }

  updatePlansFolderPath(path: string): void {
    this.#config.plansFolderPath = path;
  }

  getSessionId(): string {
    return this.#config.sessionId;
  }

  getPermissionsContext(): PermissionsContext {
    // The live object, not a copy: a holder sees the new path after updateWorkingDirectory.
    return this.#permissionsContext;
  }

  /** Takes what the prompt said that "always allow" means; nothing is ever derived from its text. */
  remember(entry: RememberEntry): void {
    // A 'domains' entry can hold several hosts, and each is approved on its own: after 'A.example'
    // and 'b.example' either one is found alone.
    if (entry.kind === 'command') this.whitelistCommand(entry.key);
    else for (const domain of entry.domains) this.whitelistDomain(domain);
  }

  isCommandWhitelisted(key: string): boolean {
    // Has to normalize the same way as whitelistCommand, or a remembered 'Git Status' would not be
    // found again.
    return this.#commands.has(normalizeKey(key));
  }

  whitelistCommand(key: string): void {
    this.#commands.add(normalizeKey(key));
  }

  isDomainWhitelisted(host: string): boolean {
    return this.#domains.has(host.toLowerCase());
  }

  whitelistDomain(host: string): void {
    this.#domains.add(host.toLowerCase());
  }

  clearWhitelists(): void {
    // Forgets both kinds of approval; the session's mode stays as it is.
    this.#commands.clear();
    this.#domains.clear();
  }

  getWhitelistedCommands(): Set<string> {
    // A copy, so that changing it approves nothing. The keys come in normalized form, not as they
    // were given.
    return new Set(this.#commands);
  }

  getWhitelistedDomains(): Set<string> {
    return new Set(this.#domains);
  }

  #effectiveMode(): PermissionMode {
    // The mode manager settles which mode really applies, so the checks here can go by another
    // mode than getPermissionMode reports.
    return resolveEffectivePermissionMode(this.getPermissionMode(), this.#config.sessionId);
  }
}

/** Exact keys hold arguments and paths, where the letter case counts. */
function normalizeKey(key: string): string {
  // 'Git Status' becomes 'git status', while 'exact:["ls","-la"]' is kept as it is and doesn't
  // match 'exact:["LS","-la"]'.
  return key.startsWith('exact:') ? key : key.toLowerCase();
}
