import { createAbsentPorts } from '../../../ports/ports.ts';
import { PermissionManager } from '../../core/permission-manager.ts';
import { PrerequisiteManager } from '../../core/prerequisite-manager.ts';
import { PromptBuilder } from '../../core/prompt-builder.ts';
import { SourceManager } from '../../core/source-manager.ts';
import { UsageTracker } from '../../usage.ts';
import type { BackendConfig } from '../types.ts';
import type { ClaudeHost, ClaudeState } from './agent-state.ts';
import { ClaudeEventAdapter } from './event-adapter.ts';
import { PendingSteers } from './steering.ts';

/** The state of an agent that has not said anything, for tests of the functions that take one. */
export function createTestState(config: Partial<BackendConfig>, host: Partial<ClaudeHost> = {}): ClaudeState {
  const ports = createAbsentPorts();
  const rootPath = import.meta.dirname;
  const workspace = { id: 'w', name: 'W', slug: 'w', rootPath, createdAt: 0 };
  return {
    host: {
      config: { workspace, ports, ...config },
      sessionId: 's',
      callbacks: NO_CALLBACKS,
      permissionManager: new PermissionManager({ workspaceId: 'w', sessionId: 's' }),
      prerequisiteManager: new PrerequisiteManager({ workspaceRootPath: rootPath }),
      sourceManager: new SourceManager({
        getSourceFeatures: () => undefined,
        sourceNeedsAuthentication: ports.sources.sourceNeedsAuthentication,
      }),
      promptBuilder: new PromptBuilder({ workspace }),
      usageTracker: new UsageTracker(),
      getModel: () => 'claude-opus-4-8',
      debug: () => {},
      getCurrentTurnUserMessage: () => undefined,
      consumePendingSourceActivationRestart: () => undefined,
      resetPrerequisiteState: () => {},
      clearSessionForRecovery: () => {},
      buildRecoveryContext: () => undefined,
      runMiniCompletion: async () => null,
      ...host,
    },
    adapter: new ClaudeEventAdapter({
      mapSDKError: async (code) => ({ type: 'error', message: code }),
      onAuthenticationFailed: () => {},
      toolMetadata: ports.interceptor.toolMetadataStore,
    }),
    steers: new PendingSteers(),
    keepsProcess: true,
    permissions: new Map(),
    stderr: [],
    conversationId: null,
    fork: null,
    pinned: null,
    toldPreferencesChanged: false,
    turn: null,
    live: null,
    processEnded: Promise.resolve(),
    unheard: [],
    backgroundSink: undefined,
  };
}

const NO_CALLBACKS: ClaudeHost['callbacks'] = {
  onPermissionRequest: undefined,
  guardedModeCheck: undefined,
  onPlanSubmitted: undefined,
  onAuthRequest: undefined,
  onSourceChange: undefined,
  onSourcesListChange: undefined,
  onConfigValidationError: undefined,
  onPermissionModeChange: undefined,
  onDebug: undefined,
  onSourceActivationRequest: undefined,
  onUsageUpdate: undefined,
  onBackendAuthRequired: undefined,
  onSpawnSession: undefined,
};
