import type { RpcServer } from '@orvik/shared/protocol/rpc';
import type { HandlerDeps } from './deps.ts';
import { registerAuthHandlers } from './rpc/auth.ts';
import { registerFilesHandlers } from './rpc/files.ts';
import { registerLabelsHandlers } from './rpc/labels.ts';
import { registerLlmConnectionsHandlers } from './rpc/llm-connections.ts';
import { registerOnboardingHandlers } from './rpc/onboarding.ts';
import { registerProjectsHandlers } from './rpc/projects.ts';
import { registerServerHandlers, type ServerHandlerContext } from './rpc/server.ts';
import { createSessionImport, registerSessionsHandlers } from './rpc/sessions.ts';
import { registerSettingsHandlers } from './rpc/settings.ts';
import { registerStatusesHandlers } from './rpc/statuses.ts';
import { registerSystemHandlers } from './rpc/system.ts';
import { registerTransferHandlers } from './rpc/transfer.ts';
import { registerWorkspaceHandlers } from './rpc/workspace.ts';

/** Registers every family that a server serves with or without windows. */
export function registerCoreRpcHandlers(server: RpcServer, deps: HandlerDeps, context: ServerHandlerContext): void {
  registerAuthHandlers(server, deps);
  registerFilesHandlers(server, deps);
  registerLabelsHandlers(server);
  registerLlmConnectionsHandlers(server, deps);
  registerOnboardingHandlers(server, deps);
  registerSessionsHandlers(server, deps);
  registerServerHandlers(server, deps, context);
  registerSettingsHandlers(server, deps);
  registerProjectsHandlers(server, deps);
  registerStatusesHandlers(server);
  registerSystemHandlers(server, deps);
  registerTransferHandlers(server, deps, { 'sessions:import': createSessionImport(deps) });
  registerWorkspaceHandlers(server, deps);
}
