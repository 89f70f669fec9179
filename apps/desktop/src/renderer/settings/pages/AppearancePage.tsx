/*
 * Renders the settings for looks: mode, font, language, motion, colour theme, themes of single
 * workspaces and a few display switches. Choices about the interface go through hooks of the theme
 * code, while the colour theme and tool descriptions are settings behind the bridge. The list of
 * themes is loaded once by the page and shared by the grid and the workspace rows. Changes of a
 * theme are saved first and then broadcast.
 */
import type { PresetTheme } from '@orvik/shared/config/theme';
import { Monitor, Moon, Sun } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { useAppShell } from '../../app/session/shell-context.ts';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { useInterfaceChoice } from '../../ui/theme/interface-choice.ts';
import { useTheme } from '../../ui/theme/ThemeProvider.tsx';
import { useServerValue } from '../../ui/use-server-value.ts';
import { changeLanguage, LANGUAGE_OPTIONS, useLanguage } from '../language.ts';
import { SettingsRow, SettingsToggleRow } from '../primitives/SettingsRow.tsx';
import { SettingsCard, SettingsSection } from '../primitives/SettingsSection.tsx';
import { SettingsSegmentedControl } from '../primitives/SettingsSegmentedControl.tsx';
import { SettingsSelectRow } from '../primitives/SettingsSelectRow.tsx';
import { reportFailedSave, type Setting, useSetting } from '../use-setting.ts';
import { ThemeGrid, type ThemeOption } from './ThemeGrid.tsx';
import { ToolIcons } from './ToolIcons.tsx';

const TOOL_DESCRIPTIONS: Setting<boolean> = {
  initial: true,
  load: () => bridge().getRichToolDescriptions(),
  save: (enabled) => bridge().setRichToolDescriptions(enabled),
};
const COLOR_THEME: Setting<string> = {
  initial: '',
  load: () => bridge().getColorTheme(),
  // Saves before it broadcasts. If saving fails the error leaves this function at once, and no
  // window is told of a theme that wasn't stored.
  async save(themeId) {
    await bridge().setColorTheme(themeId);
    await bridge().broadcastThemePreferences({ colorTheme: themeId });
  },
};

/** Themes that ship with the application: as many empty cards hold their place. */
const USUAL_THEMES = 18;

/**
 * One array for all renders, so the value shown before loading keeps its identity.
 */
const NO_THEMES: readonly ThemeOption[] = [];

/**
 * Turns presets into options. A theme with a missing or empty name is labelled with its id: { id:
 * 'dusk', theme: {} } appears as "dusk".
 */
async function loadThemes(): Promise<readonly ThemeOption[]> {
  const presets = await bridge().loadPresetThemes();
  return presets.map(({ id, theme }) => ({ value: id, label: theme.name || id, theme }));
}
/**
 * Null from the bridge becomes undefined, the value that the page also begins with.
 */
const loadOverrides = async (): Promise<PresetTheme | undefined> => (await bridge().getAppTheme()) ?? undefined;
/**
 * Has the overrides read again whenever the app theme changes, so the grid's previews don't go
 * stale while the page is open.
 */
const followOverrides = (reload: () => void) => bridge().onAppThemeChange(reload);

/** Colours, letters and what the window shows. */
export function AppearancePage() {
  const t = useT();
  // Empty until the presets arrive, and just as long the grid shows placeholder cards.
  const [themes] = useServerValue(NO_THEMES, loadThemes);
  const [overrides] = useServerValue<PresetTheme | undefined>(undefined, loadOverrides, followOverrides);
  const [colorTheme, setColorTheme] = useSetting(COLOR_THEME, t('settings.appearance.colorTheme'));
  // The grid needs to know whether the window is dark now. The chosen mode wouldn't do, since it
  // can also be 'system'.
  const { isDark } = useTheme();
  return (
    <>
      <SettingsSection title={t('settings.appearance.defaultTheme')}>
        <SettingsCard>
          <ModeRow />
          <FontRow />
          <LanguageRow />
          <MotionRow />
        </SettingsCard>
      </SettingsSection>
      <SettingsSection title={t('settings.appearance.colorTheme')}>
        <ThemeGrid
          aria-label={t('settings.appearance.colorTheme')}
          value={colorTheme}
          onValueChange={setColorTheme}
          options={themes}
          mode={isDark ? 'dark' : 'light'}
          overrides={overrides}
          darkOnlyLabel={t('settings.appearance.onlyDark')}
          placeholderCount={themes.length === 0 ? USUAL_THEMES : 0}
        />
      </SettingsSection>
      <WorkspaceThemes themes={themes} />
      <Interface />
      <ToolIcons />
    </>
  );
}

/**
 * Offers 'system' beside the two fixed modes. The row shows the choice itself and not the light or
 * dark that results from it.
 */
function ModeRow() {
  const t = useT();
  const { mode, setMode } = useTheme();
  return (
    <SettingsRow label={t('settings.appearance.mode')}>
      <SettingsSegmentedControl
        aria-label={t('settings.appearance.mode')}
        value={mode}
        onValueChange={setMode}
        options={[
          { value: 'system', label: t('settings.appearance.system'), icon: <Monitor className="icon-small" /> },
          { value: 'light', label: t('settings.appearance.light'), icon: <Sun className="icon-small" /> },
          { value: 'dark', label: t('settings.appearance.dark'), icon: <Moon className="icon-small" /> },
        ]}
      />
    </SettingsRow>
  );
}

function FontRow() {
  const t = useT();
  const [font, setFont] = useInterfaceChoice('font');
  return (
    <SettingsRow label={t('settings.appearance.font')}>
      <SettingsSegmentedControl
        aria-label={t('settings.appearance.font')}
        value={font}
        onValueChange={setFont}
        options={[
          { value: 'inter', label: t('settings.appearance.fontInter') },
          { value: 'system', label: t('settings.appearance.fontSystem') },
        ]}
      />
    </SettingsRow>
  );
}

/**
 * The language hook is called within the markup but on every render, as the rules for hooks
 * demand.
 */
function LanguageRow() {
  const t = useT();
  return (
    <SettingsSelectRow
      label={t('settings.appearance.language')}
      menuWidth={160}
      value={useLanguage()}
      onValueChange={(language) => void changeLanguage(language)}
      options={LANGUAGE_OPTIONS}
    />
  );
}

function MotionRow() {
  const t = useT();
  const [motion, setMotion] = useInterfaceChoice('motion');
  return (
    <SettingsRow label={t('settings.appearance.motion')} description={t('settings.appearance.motionDesc')}>
      <SettingsSegmentedControl
        aria-label={t('settings.appearance.motion')}
        value={motion}
        onValueChange={setMotion}
        options={[
          { value: 'system', label: t('settings.appearance.system') },
          { value: 'full', label: t('settings.appearance.motionFull') },
          { value: 'reduced', label: t('settings.appearance.motionReduced') },
        ]}
      />
    </SettingsRow>
  );
}

/** No theme is called so. */
const INHERIT = ':default';

/**
 * One select per local workspace, with an entry for the common default. A choice shows at once and
 * is saved afterwards; if that fails, the stored themes are read again to replace it.
 */
function WorkspaceThemes({ themes }: { themes: readonly ThemeOption[] }) {
  const t = useT();
  // Workspaces on a remote server are left out, and they don't count towards the minimum of two
  // either.
  const workspaces = (useAppShell()?.workspaces ?? []).filter(({ remoteServer }) => !remoteServer);
  // Theme ids by workspace id. A missing or undefined entry means that the workspace follows the
  // default.
  const [chosen, setChosen] = useState<Readonly<Record<string, string | undefined>>>({});
  // Used twice: when the section mounts and after a failed save. The empty dependency list keeps
  // the function the same between renders; otherwise the effect below would load after each one.
  const load = useCallback(async () => {
    try {
      setChosen(await bridge().getAllWorkspaceThemes());
    } catch (error) {
      // The rows stay usable after a failed load: the former entries remain, or the default where
      // there were none.
      console.error('[Settings] Failed to load the themes of the workspaces:', error);
    }
  }, []);
  // Has to stand above the early return, because hooks must run in the same order on every render.
  // The void keeps the promise from being returned to React, which expects a cleanup function or
  // nothing.
  useEffect(() => void load(), [load]);
  // With one workspace there is nothing to tell apart.
  if (workspaces.length < 2) return null;
  const choose = async (workspaceId: string, choice: string) => {
    // The marker exists only for the select. The bridge gets null for "follow the default", and
    // the rows turn an absent entry back into the marker.
    const themeId = choice === INHERIT ? null : choice;
    // Shows the choice before it is saved. Building on the previous state keeps two quick choices
    // in different rows from undoing each other.
    setChosen((before) => ({ ...before, [workspaceId]: themeId ?? undefined }));
    try {
      // The order matters: a failed save skips the broadcast, so others don't take on a theme that
      // wasn't stored.
      await bridge().setWorkspaceColorTheme(workspaceId, themeId);
      await bridge().broadcastWorkspaceThemeChange(workspaceId, themeId);
    } catch (error) {
      // Reports the failure under the section's title, then lets the stored values take the place
      // of the choice already shown.
      reportFailedSave(t('settings.appearance.workspaceThemes'), error);
      await load();
    }
  };
  return (
    <SettingsSection
      title={t('settings.appearance.workspaceThemes')}
      description={t('settings.appearance.workspaceThemesDesc')}
    >
      <SettingsCard>
        {workspaces.map(({ id, name }) => (
          <SettingsSelectRow
            key={id}
            label={name}
            searchable
            value={chosen[id] ?? INHERIT}
            onValueChange={(choice) => void choose(id, choice)}
            options={[{ value: INHERIT, label: t('settings.ai.useDefault') }, ...themes]}
          />
        ))}
      </SettingsCard>
    </SettingsSection>
  );
}

/**
 * The first switch maps the choice 'shown' or 'hidden' to on and off, while the second is a true
 * boolean setting saved through the bridge.
 */
function Interface() {
  const t = useT();
  const [icons, setIcons] = useInterfaceChoice('connectionIcons');
  const descriptionsName = t('settings.appearance.richToolDescriptions');
  const [hasDescriptions, setDescriptions] = useSetting(TOOL_DESCRIPTIONS, descriptionsName);
  return (
    <SettingsSection title={t('settings.appearance.interface')}>
      <SettingsCard>
        <SettingsToggleRow
          label={t('settings.appearance.connectionIcons')}
          description={t('settings.appearance.connectionIconsDesc')}
          checked={icons === 'shown'}
          onCheckedChange={(isShown) => setIcons(isShown ? 'shown' : 'hidden')}
        />
        <SettingsToggleRow
          label={descriptionsName}
          description={t('settings.appearance.richToolDescriptionsDesc')}
          checked={hasDescriptions}
          onCheckedChange={setDescriptions}
        />
      </SettingsCard>
    </SettingsSection>
  );
}
