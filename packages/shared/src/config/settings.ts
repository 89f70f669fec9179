/*
 * Reads and changes application-wide settings in `config.json`. Getters differ in what they do
 * without a usable value: some ask `config-defaults.json`, others have a fixed default in the code
 * or accept nothing but true. Setters change the loaded configuration in a callback to
 * `updateStoredConfig`, mostly by way of `storeSetting`. The one thing kept in memory is the
 * listener that runs after the browser tool setting is saved.
 */
import {
  type DecisionLayerPatch,
  type DecisionLayerSettings,
  mergeDecisionLayerSettings,
  normalizeDecisionLayerSettings,
} from '../decisions/settings.ts';
import { loadConfigDefaults } from './config-defaults.ts';
import { loadStoredConfig, updateStoredConfig } from './config-file.ts';
import type { ConfigDefaults, NetworkProxySettings, SendMessageKey, StoredConfig } from './stored-config.ts';
import { DEFAULT_THINKING_LEVEL, normalizeThinkingLevel, type ThinkingLevel } from './thinking-levels.ts';

/**
 * One getter and one setter for each application-wide setting. Every getter reads the file anew; a setter does nothing
 * while there is none.
 */

type DefaultedKey = keyof StoredConfig & keyof ConfigDefaults['defaults'];

/** A stored null counts as a value, so only a missing key gives the default. */
function settingOrDefault<K extends DefaultedKey>(
  key: K,
): NonNullable<StoredConfig[K]> | ConfigDefaults['defaults'][K] {
  const stored = loadStoredConfig()?.[key];
  // The defaults are loaded only when the key is missing. A stored value is therefore enough even
  // where `config-defaults.json` doesn't exist, while a missing one makes the getter throw there.
  return stored === undefined ? loadConfigDefaults().defaults[key] : stored;
}

/**
 * False when there is no configuration to change. Most setters drop this result; those for the Git
 * Bash path, the thinking level and the browser tool use it.
 */
function storeSetting<K extends keyof StoredConfig>(key: K, value: StoredConfig[K]): boolean {
  return updateStoredConfig((config) => {
    config[key] = value;
  });
}

export function getNotificationsEnabled(): boolean {
  return settingOrDefault('notificationsEnabled');
}

export function setNotificationsEnabled(enabled: boolean): void {
  storeSetting('notificationsEnabled', enabled);
}

export function getAutoCapitalisation(): boolean {
  return settingOrDefault('autoCapitalisation');
}

export function setAutoCapitalisation(enabled: boolean): void {
  storeSetting('autoCapitalisation', enabled);
}

export function getSendMessageKey(): SendMessageKey {
  return settingOrDefault('sendMessageKey');
}

export function setSendMessageKey(key: SendMessageKey): void {
  storeSetting('sendMessageKey', key);
}

export function getSpellCheck(): boolean {
  return settingOrDefault('spellCheck');
}

export function setSpellCheck(enabled: boolean): void {
  storeSetting('spellCheck', enabled);
}

export function getKeepAwakeWhileRunning(): boolean {
  return settingOrDefault('keepAwakeWhileRunning');
}

export function setKeepAwakeWhileRunning(enabled: boolean): void {
  storeSetting('keepAwakeWhileRunning', enabled);
}

/** @contract */
export function getAllowRemoteEvaluate(): boolean {
  return settingOrDefault('allowRemoteEvaluate');
}

/** @contract */
export function setAllowRemoteEvaluate(enabled: boolean): void {
  storeSetting('allowRemoteEvaluate', enabled);
}

export function getColorTheme(): string {
  return settingOrDefault('colorTheme');
}

export function setColorTheme(themeId: string): void {
  storeSetting('colorTheme', themeId);
}

export function getBrowserToolEnabled(): boolean {
  return settingOrDefault('browserToolEnabled');
}

/**
 * Holds a single listener: a second registration replaces the first. It stays undefined until
 * someone registers, and switching the tool then just saves.
 */
let dropToolLists: (() => void) | undefined;

/**
 * Names what forgets the tool lists of all sessions: they hold the browser tool only while it is switched on.
 * @contract
 */
export function onBrowserToolSwitched(listener: () => void): void {
  dropToolLists = listener;
}

export function setBrowserToolEnabled(enabled: boolean): void {
  // The listener runs after the save, so whatever it rebuilds reads the new value. If nothing was
  // saved, the lists stay. The old value isn't compared, so setting the same value again can also
  // drop them.
  if (storeSetting('browserToolEnabled', enabled)) dropToolLists?.();
}

export function getRichToolDescriptions(): boolean {
  // Doesn't use `settingOrDefault`: a missing key means true, whatever `config-defaults.json`
  // says.
  const stored = loadStoredConfig()?.richToolDescriptions;
  return stored === undefined ? true : stored;
}

export function setRichToolDescriptions(enabled: boolean): void {
  storeSetting('richToolDescriptions', enabled);
}

export function getExtendedPromptCache(): boolean {
  // A stored null also reads as false here, unlike in the getters built on `settingOrDefault`.
  return loadStoredConfig()?.extendedPromptCache ?? false;
}

export function setExtendedPromptCache(enabled: boolean): void {
  storeSetting('extendedPromptCache', enabled);
}

export function getEnable1MContext(): boolean {
  // The file can be edited by hand, so the type proves nothing about the value: "yes" or 1 leaves
  // this off.
  return loadStoredConfig()?.enable1MContext === true;
}

export function setEnable1MContext(enabled: boolean): void {
  storeSetting('enable1MContext', enabled);
}

export function getRtkEnabled(): boolean {
  return loadStoredConfig()?.rtkEnabled === true;
}

export function setRtkEnabled(enabled: boolean): void {
  storeSetting('rtkEnabled', enabled);
}

/** Names of commands that the external command rewriter never gets. */
export function getRtkExcludeCommands(): string[] {
  // Typed as unknown because the file may hold anything under this key; what isn't a list counts
  // as empty.
  const stored: unknown = loadStoredConfig()?.rtkExcludeCommands;
  if (!Array.isArray(stored)) return [];
  // Trims names and drops blank or non-text entries one by one, so a bad entry doesn't cost the
  // others: [' git ', 5] gives ['git'].
  return stored.flatMap((command) => (typeof command === 'string' && command.trim() ? [command.trim()] : []));
}

export function isSetupDeferred(): boolean {
  return loadStoredConfig()?.setupDeferred === true;
}

export function setSetupDeferred(deferred: boolean): void {
  updateStoredConfig((config) => {
    // Absence stands for false, so the key is deleted and the file carries no trace of a finished
    // setup.
    if (deferred) config.setupDeferred = true;
    else delete config.setupDeferred;
  });
}

export function getDismissedUpdateVersion(): string | null {
  return loadStoredConfig()?.dismissedUpdateVersion ?? null;
}

export function setDismissedUpdateVersion(version: string): void {
  storeSetting('dismissedUpdateVersion', version);
}

export function clearDismissedUpdateVersion(): void {
  updateStoredConfig((config) => {
    delete config.dismissedUpdateVersion;
  });
}

export function getGitBashPath(): string | undefined {
  return loadStoredConfig()?.gitBashPath;
}

/** False when there is no configuration to keep the path in. */
export function setGitBashPath(path: string): boolean {
  const saved = storeSetting('gitBashPath', path);
  if (!saved) console.warn('[storage] Failed to persist Git Bash path: config could not be loaded');
  return saved;
}

export function clearGitBashPath(): void {
  updateStoredConfig((config) => {
    // The callback tells `updateStoredConfig` whether it changed anything: false when there was no
    // path to remove.
    if (!config.gitBashPath) return false;
    delete config.gitBashPath;
    return true;
  });
}

/** The level of new sessions that name none. */
export function getDefaultThinkingLevel(): ThinkingLevel {
  // Takes the first source that normalises to a level: the stored setting, the workspace defaults,
  // then the constant. `??` stops at the first hit, so `config-defaults.json` isn't read when the
  // stored level is usable.
  return (
    normalizeThinkingLevel(loadStoredConfig()?.defaultThinkingLevel) ??
    normalizeThinkingLevel(loadConfigDefaults().workspaceDefaults.thinkingLevel) ??
    DEFAULT_THINKING_LEVEL
  );
}

/** False when there is no configuration to keep the level in. */
export function setDefaultThinkingLevel(level: ThinkingLevel): boolean {
  return storeSetting('defaultThinkingLevel', level);
}

/** @contract */
export function getDecisionLayerSettings(): DecisionLayerSettings {
  return normalizeDecisionLayerSettings(loadStoredConfig()?.decisionLayer);
}

/**
 * Merges the patch into what is stored and returns the normalised result, with gaps filled in. The
 * file receives the merged form without those additions.
 */
export function setDecisionLayerSettings(patch: DecisionLayerPatch): DecisionLayerSettings {
  let settings: DecisionLayerSettings | undefined;
  updateStoredConfig((config) => {
    config.decisionLayer = mergeDecisionLayerSettings(config.decisionLayer, patch);
    // Set inside the callback, which doesn't run without a configuration. A value still undefined
    // afterwards is how the failure shows.
    settings = normalizeDecisionLayerSettings(config.decisionLayer);
  });
  if (!settings) throw new Error('Cannot save decision model settings: config.json is not initialized');
  return settings;
}

export function getNetworkProxySettings(): NetworkProxySettings | undefined {
  return loadStoredConfig()?.networkProxy;
}

/**
 * Replaces the stored proxy as a whole: an address missing from `settings` is lost, even if it was
 * stored before.
 */
export function setNetworkProxySettings(settings: NetworkProxySettings): void {
  updateStoredConfig((config) => {
    const { enabled, ...addresses } = normalizeNetworkProxySettings(settings);
    if (enabled || Object.keys(addresses).length > 0) config.networkProxy = { enabled, ...addresses };
    else delete config.networkProxy;
  });
}

/**
 * Builds a new object from the four known keys, so the input stays unchanged and other keys are
 * dropped. A blank address is left out rather than stored as empty text, which lets callers count
 * keys to see whether any address is set.
 */
export function normalizeNetworkProxySettings(settings: NetworkProxySettings): NetworkProxySettings {
  const normalized: NetworkProxySettings = { enabled: Boolean(settings.enabled) };
  for (const key of ['httpProxy', 'httpsProxy', 'noProxy'] as const) {
    const text = settings[key]?.trim();
    if (text) normalized[key] = text;
  }
  return normalized;
}

/** What child processes get in their environment. */
export function getProxyEnvVars(): Record<string, string> {
  const settings = getNetworkProxySettings();
  // Addresses may be stored while the proxy is off, so their presence alone must not produce
  // variables.
  if (settings?.enabled !== true) return {};
  const variables = { HTTP_PROXY: settings.httpProxy, HTTPS_PROXY: settings.httpsProxy, NO_PROXY: settings.noProxy };
  return Object.fromEntries(
    Object.entries(variables).flatMap(([name, value]) =>
      value
        ? [
            [name, value],
            [name.toLowerCase(), value],
          ]
        : [],
    ),
  );
}
