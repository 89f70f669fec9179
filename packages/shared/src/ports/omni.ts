/*
 * Describes the backend and model catalogue for providers other than Claude, with an absent
 * variant that lists no providers and throws on any other call.
 */
import type { AgentBackend, BackendConfig } from '../agent/backend/types.ts';
import type { ModelCatalogue } from '../config/omni-catalogue.ts';

/** The backend for models of all providers other than Claude's own. */
export interface OmniPort {
  createOmniAgent(config: BackendConfig): OmniAgentBackend;
  catalogue: ModelCatalogue;
}

/**
 * Whatever `AgentBackend` leaves optional among these three must be present here, so callers need
 * no check.
 */
export type OmniAgentBackend = AgentBackend &
  Required<Pick<AgentBackend, 'updateRuntimeConfig' | 'disposeForRestart' | 'getRecentStderr'>>;

export const noOmni: OmniPort = {
  createOmniAgent: () => {
    throw new Error('Only Claude models are available: the multi-provider backend is missing.');
  },
  catalogue: {
    getProviders: () => [],
    getModels: (provider) => {
      throw new Error(`Unknown model provider: ${provider}`);
    },
  },
};
