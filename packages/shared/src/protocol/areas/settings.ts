/*
 * Types the channels for preferences, message drafts, input and tool switches, and themes. Most
 * switches are a getter and a setter of the same value, and those setters return nothing, so a
 * client that wants to confirm a change has to read it back. Writing the preferences text is
 * different: it reports failure in its result. Theme choices can also be broadcast, and the pushes
 * carry theme changes to listeners. A new switch needs both halves of its pair with matching value
 * types.
 */
import type { RtkGain, RtkStatus } from '../../agent/core/rtk-detector.ts';
import type { SessionDraft } from '../../config/drafts.ts';
import type { SendMessageKey } from '../../config/stored-config.ts';
import type { PresetThemeEntry, ThemeOverride } from '../../config/theme.ts';

/** Preferences and switches of the application. */
export interface SettingsRequests {
  'preferences:read': () => { content: string; exists: boolean; path: string };
  'preferences:write': (content: string) => { success: boolean; error?: string | undefined };
  'drafts:get': (sessionId: string) => SessionDraft | null;
  /** A draft without text and attachments removes the session's entry. */
  'drafts:set': (sessionId: string, draft: SessionDraft) => void;
  'drafts:delete': (sessionId: string) => void;
  /** By session id. */
  'drafts:getAll': () => Record<string, SessionDraft>;
  'input:getAutoCapitalisation': () => boolean;
  'input:setAutoCapitalisation': (enabled: boolean) => void;
  'input:getSendMessageKey': () => SendMessageKey;
  'input:setSendMessageKey': (key: SendMessageKey) => void;
  'input:getSpellCheck': () => boolean;
  'input:setSpellCheck': (enabled: boolean) => void;
  'power:getKeepAwake': () => boolean;
  'power:setKeepAwake': (enabled: boolean) => void;
  'appearance:getRichToolDescriptions': () => boolean;
  'appearance:setRichToolDescriptions': (enabled: boolean) => void;
  'tools:getBrowserToolEnabled': () => boolean;
  'tools:setBrowserToolEnabled': (enabled: boolean) => void;
  'caching:getExtendedPromptCache': () => boolean;
  'caching:setExtendedPromptCache': (enabled: boolean) => void;
  'caching:getEnable1MContext': () => boolean;
  'caching:setEnable1MContext': (enabled: boolean) => void;
  'rtk:getEnabled': () => boolean;
  'rtk:setEnabled': (enabled: boolean) => void;
  'rtk:getStatus': (options?: { forceRecheck?: boolean }) => RtkStatus;
  'rtk:getGain': () => RtkGain | null;
  'theme:getSystemPreference': () => boolean;
  'theme:getApp': () => ThemeOverride | null;
  'theme:getPresets': () => PresetThemeEntry[];
  'theme:loadPreset': (themeId: string) => PresetThemeEntry | null;
  'theme:getColorTheme': () => string;
  'theme:setColorTheme': (themeId: string) => void;
  'theme:broadcastPreferences': (preferences: unknown) => void;
  'theme:getWorkspaceColorTheme': (workspaceId: string) => string | null;
  'theme:setWorkspaceColorTheme': (workspaceId: string, themeId: string | null) => void;
  'theme:getAllWorkspaceThemes': () => Record<string, string | undefined>;
  'theme:broadcastWorkspaceTheme': (workspaceId: string, themeId: string | null) => void;
}

/**
 * Argument shapes differ between the two directions: `theme:broadcastWorkspaceTheme` takes the
 * workspace id and theme id as two arguments, while `theme:workspaceThemeChanged` delivers them as
 * one object. `preferences` stays `unknown` on both ways, so a listener must check it before use.
 * `permissions:defaultsChanged` is not an empty signal by type: its sender has to pass an explicit
 * null.
 */
export interface SettingsPushes {
  'theme:systemChanged': [isDark: boolean];
  'theme:appChanged': [theme: ThemeOverride | null];
  'theme:preferencesChanged': [preferences: unknown];
  'theme:workspaceThemeChanged': [change: { workspaceId: string; themeId: string | null }];
  'permissions:defaultsChanged': [nothing: null];
}
