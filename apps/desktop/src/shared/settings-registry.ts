/** The pages of the settings screen, in the order in which they are listed; a settings route names one. */
export const VALID_SETTINGS_SUBPAGES = [
  'app',
  'ai',
  'appearance',
  'input',
  'workspace',
  'enterpriseSync',
  'agentCommunication',
  'permissions',
  'labels',
  'messaging',
  'server',
  'shortcuts',
  'preferences',
] as const;

export type SettingsPageId = (typeof VALID_SETTINGS_SUBPAGES)[number];

export interface SettingsPage {
  id: SettingsPageId;
  labelKey: `settings.${SettingsPageId}.title`;
  descriptionKey: `settings.${SettingsPageId}.description`;
}

/** Those that this version has. A route may name another one: links outlive versions. */
const PRESENT: ReadonlySet<SettingsPageId> = new Set(['app', 'ai', 'appearance', 'workspace']);

export const SETTINGS_PAGES: readonly SettingsPage[] = VALID_SETTINGS_SUBPAGES.filter((id) => PRESENT.has(id)).map(
  (id) => ({
    id,
    labelKey: `settings.${id}.title`,
    descriptionKey: `settings.${id}.description`,
  }),
);
