/**
 * Switches for features that are experimental, for developers, or may be turned off. Each is settled from the
 * environment when it is read; windows have none and see the defaults.
 */
export const FEATURE_FLAGS = {
  /** The provider's fast mode for the models that have one. */
  fastMode: false,
  /** Agents may send feedback to the developers. */
  get developerFeedback(): boolean {
    return isDeveloperFeedbackEnabled();
  },
  /** Agents are told of the application's command-line tool and change configuration through it. */
  get orvikAgentsCli(): boolean {
    return isOrvikAgentsCliEnabled();
  },
  /** The settings page of the embedded server is listed. */
  get embeddedServer(): boolean {
    return isEmbeddedServerEnabled();
  },
  /** The multi-provider backend is offered without its sign-in; development runs only. */
  get quenlowOmniDev(): boolean {
    return isQuenlowOmniDevEnabled();
  },
  /** Pages may be published. */
  get pagesSharing(): boolean {
    return isPagesSharingEnabled();
  },
};

/** @contract */
export function isDevRuntime(): boolean {
  const mode = readEnvironment('NODE_ENV')?.toLowerCase();
  return mode === 'development' || mode === 'dev' || readEnvironment('ORVIK_DEBUG') === '1';
}

/** @contract */
export function isDeveloperFeedbackEnabled(): boolean {
  return readSwitch('ORVIK_FEATURE_DEVELOPER_FEEDBACK') ?? isDevRuntime();
}

/** @contract */
export function isOrvikAgentsCliEnabled(): boolean {
  return readSwitch('ORVIK_FEATURE_ORVIK_AGENTS_CLI') ?? false;
}

/** @contract */
export function isEmbeddedServerEnabled(): boolean {
  return readSwitch('ORVIK_FEATURE_EMBEDDED_SERVER') ?? false;
}

export function isQuenlowOmniDevEnabled(): boolean {
  return isDevRuntime() && readSwitch('QUENLOW_ENABLE_OMNI_DEV') === true;
}

/** @contract */
export function isPagesSharingEnabled(): boolean {
  return readSwitch('ORVIK_FEATURE_PAGES_SHARING') ?? true;
}

/** Whether background agents outlive the turn that started them. Only these two texts switch that off. */
export function keepsBackgroundAgents(): boolean {
  return !['0', 'false'].includes(readEnvironment('ORVIK_KEEP_BG_AGENTS_ALIVE') ?? '');
}

function readSwitch(name: string): boolean | undefined {
  const value = readEnvironment(name)?.trim().toLowerCase() ?? '';
  if (['1', 'true', 'yes', 'on'].includes(value)) return true;
  if (['0', 'false', 'no', 'off'].includes(value)) return false;
  return undefined;
}

function readEnvironment(name: string): string | undefined {
  return typeof process === 'undefined' ? undefined : process.env[name];
}
