/*
 * Keeps `config-defaults.json` in the configuration folder in step with the copy bundled with the
 * application, and reads it back with its permission modes normalised. `syncConfigDefaults` has to
 * put the file in place before `loadConfigDefaults` can succeed. The two share nothing but that
 * file, which is read anew on every load.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseCyclablePermissionModes, parsePermissionMode } from '../agent/mode-types.ts';
import { debug } from '../utils/debug.ts';
import { atomicWriteFileSync, readJsonFileSync } from '../utils/files.ts';
import { getBundledAssetsDir } from '../utils/paths.ts';
import { isRecord } from '../utils/records.ts';
import { CONFIG_DIR } from './paths.ts';
import type { ConfigDefaults } from './stored-config.ts';

const DEFAULTS_FILE = join(CONFIG_DIR, 'config-defaults.json');

/** Stands in for the file that ships with the application. */
const FALLBACK_DEFAULTS: ConfigDefaults = {
  version: '1.0',
  description: 'Default configuration values for Quenlow',
  oauthClients: { gmailDesktopClientId: '', gmailDesktopClientSecret: '', microsoftDesktopClientId: '' },
  defaults: {
    notificationsEnabled: true,
    colorTheme: 'quenlow',
    autoCapitalisation: true,
    sendMessageKey: 'enter',
    spellCheck: false,
    keepAwakeWhileRunning: false,
    richToolDescriptions: true,
    extendedPromptCache: false,
    browserToolEnabled: true,
    allowRemoteEvaluate: true,
  },
  workspaceDefaults: {
    thinkingLevel: 'medium',
    permissionMode: 'ask',
    cyclablePermissionModes: ['safe', 'ask', 'allow-all'],
    localMcpServers: { enabled: true },
  },
};

/**
 * Set before the work starts, so a sync that throws is not tried again in this process.
 */
let synced = false;

/** Brings the defaults of this version into the configuration folder, once per process. */
export function syncConfigDefaults(): void {
  if (synced) return;
  synced = true;
  const assets = getBundledAssetsDir('.');
  const bundled = assets && join(assets, 'config-defaults.json');
  if (bundled && existsSync(bundled)) {
    // Replaces whatever is there, so edits made to this file by hand last only until the next sync
    // from a bundled copy.
    atomicWriteFileSync(DEFAULTS_FILE, readFileSync(bundled));
    debug('[config] Synced config-defaults.json from bundled assets');
    return;
  }
  debug(
    bundled
      ? `[config] Bundled config-defaults.json not found at: ${bundled} - using fallback`
      : '[config] No bundled assets dir found - using fallback config-defaults',
  );
  // Without a bundled copy an existing file is left alone, since it may come from an earlier sync;
  // the fallback only fills a gap.
  if (!existsSync(DEFAULTS_FILE)) atomicWriteFileSync(DEFAULTS_FILE, JSON.stringify(FALLBACK_DEFAULTS, null, 2));
}

/** Fails in a process that only reads and starts before any other has prepared the configuration folder. */
export function loadConfigDefaults(): ConfigDefaults {
  if (!existsSync(DEFAULTS_FILE)) {
    throw new Error(
      `config-defaults.json not found at ${DEFAULTS_FILE}. Ensure ensureConfigDir() was called at startup.`,
    );
  }
  const defaults = readJsonFileSync(DEFAULTS_FILE);
  if (!hasSections(defaults)) throw new Error(`${DEFAULTS_FILE} lacks "defaults" or "workspaceDefaults"`);
  // The modes are taken out so that the raw values can't reach the result; a mode that the parser
  // doesn't recognise becomes `ask`.
  const { permissionMode, cyclablePermissionModes, ...workspaceDefaults } = defaults.workspaceDefaults;
  return {
    ...defaults,
    workspaceDefaults: {
      ...workspaceDefaults,
      permissionMode: parsePermissionMode(String(permissionMode)) ?? 'ask',
      cyclablePermissionModes: parseCyclablePermissionModes(cyclablePermissionModes),
    },
  };
}

/**
 * Checks only that both sections are objects. The fields inside them, and `version` or
 * `oauthClients`, are not examined, although the type guard vouches for the whole shape.
 */
function hasSections(value: unknown): value is ConfigDefaults {
  return isRecord(value) && isRecord(value.defaults) && isRecord(value.workspaceDefaults);
}
