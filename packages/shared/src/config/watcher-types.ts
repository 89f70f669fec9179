import type { LoadedPage } from '../ports/pages.ts';
import type { LoadedSkill } from '../ports/skills.ts';
import type { LoadedSource, SourceGuide } from '../ports/sources.ts';
import type { SessionHeader } from '../sessions/types.ts';
import type { LlmConnection } from './llm-connections.ts';
import type { UserPreferences } from './preferences.ts';
import type { StoredConfig } from './stored-config.ts';
import type { PresetThemeEntry, ThemeOverride } from './theme.ts';
import type { ValidationResult } from './validation-types.ts';

/**
 * What a watcher reports. Listeners are not awaited; one that fails, at once or later, is logged and reported to
 * `onError`.
 */
export interface ConfigWatcherCallbacks {
  /** `config.json` changed and is valid. */
  onConfigChange?: (config: StoredConfig) => void | Promise<void>;
  /** Follows `onConfigChange` when the list of connections differs from the one seen last. */
  onLlmConnectionsChange?: (connections: LlmConnection[]) => void | Promise<void>;
  onPreferencesChange?: (preferences: UserPreferences) => void | Promise<void>;
  onSourcesListChange?: (sources: LoadedSource[]) => void | Promise<void>;
  /** Null: the source's folder is gone. */
  onSourceChange?: (slug: string, source: LoadedSource | null) => void | Promise<void>;
  onSourceGuideChange?: (slug: string, guide: SourceGuide) => void | Promise<void>;
  onSourcePermissionsChange?: (slug: string) => void | Promise<void>;
  onSkillsListChange?: (skills: LoadedSkill[]) => void | Promise<void>;
  /** Null: the skill is gone or no longer loads. */
  onSkillChange?: (slug: string, skill: LoadedSkill | null) => void | Promise<void>;
  onWorkspacePermissionsChange?: (workspaceId: string) => void | Promise<void>;
  onDefaultPermissionsChange?: () => void | Promise<void>;
  /** Called once more for every status icon that a download brings. */
  onStatusConfigChange?: (workspaceId: string) => void | Promise<void>;
  onStatusIconChange?: (workspaceId: string, fileName: string) => void | Promise<void>;
  onLabelConfigChange?: (workspaceId: string) => void | Promise<void>;
  onAutomationsConfigChange?: (workspaceId: string) => void | Promise<void>;
  onPagesListChange?: (pages: LoadedPage[]) => void | Promise<void>;
  /** Also called for writes of this process. */
  onSessionMetadataChange?: (sessionId: string, header: SessionHeader) => void | Promise<void>;
  /** Null: `theme.json` is missing or unreadable. */
  onAppThemeChange?: (theme: ThemeOverride | null) => void | Promise<void>;
  /** Null: the theme was deleted or is unreadable. */
  onPresetThemeChange?: (themeId: string, theme: PresetThemeEntry | null) => void | Promise<void>;
  onPresetThemesListChange?: (themes: PresetThemeEntry[]) => void | Promise<void>;
  /** A changed file is invalid; the change is not reported otherwise. */
  onValidationError?: (file: string, result: ValidationResult) => void | Promise<void>;
  /** `file` names the file or folder whose change could not be handled. */
  onError?: (file: string, error: Error) => void;
}
