/*
 * Builds the session manager in two steps: the caller fixes the ports and hooks first, and the
 * server supplies its platform when it calls the returned function. Each call makes a new core
 * with its own manager, logging under the session scope.
 */
import { createScopedLogger, type ServerPlatform } from '@orvik/server-core/runtime/platform';
import { SessionCore, type SessionCoreOptions } from '@orvik/server-core/sessions/core';
import { SessionManager } from '@orvik/server-core/sessions/SessionManager';
import { ClaudeAgent } from '@orvik/shared/agent/claude-agent';

/** Makes the session manager of this process's server, once the server asks for it. */
export function sessionManagerFactory({ ports, hooks }: Pick<SessionCoreOptions, 'ports' | 'hooks'>) {
  return (platform: ServerPlatform): SessionManager => {
    const log = createScopedLogger(platform.logger, 'session');
    const core = new SessionCore({ ports, hooks, createClaudeAgent: (config) => new ClaudeAgent(config), log });
    // Outside debug mode the core gets no log file; a platform without a log path leaves it
    // undefined.
    if (platform.isDebugMode) core.debugLogFile = platform.getLogFilePath?.();
    return new SessionManager(core);
  };
}
