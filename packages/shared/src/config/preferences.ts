import { join } from 'node:path';
import i18next from 'i18next';
import { isLanguageCode, LANGUAGES, type LanguageCode } from '../i18n/languages.ts';
import { sanitizePromptBody, sanitizePromptLine } from '../prompts/sanitize.ts';
import { readJsonObject } from '../utils/files.ts';
import { CONFIG_DIR } from './paths.ts';
import { writeUserFile } from './user-files.ts';

const PREFERENCES_FILE = join(CONFIG_DIR, 'preferences.json');
const BLOCK_TAG = ['user_preferences'];

/** What the user told about themselves. Keys that are not listed here survive every load and save. */
export interface UserPreferences {
  name?: string;
  /** Free text, such as "Europe/Berlin" or "GMT". */
  timezone?: string;
  location?: UserLocation;
  /** Free text of any number of lines. */
  notes?: string;
  /** Mirrors the language of the windows. */
  uiLanguage?: string;
  /** Whether agents name themselves in the commits they make. Absent means yes. */
  includeCoAuthoredBy?: boolean;
  /** Belongs to the windows. */
  diffViewer?: Record<string, unknown>;
  updatedAt?: number;
}

export interface UserLocation {
  city?: string;
  region?: string;
  country?: string;
}

/** Empty when the file is missing or unreadable. */
export function loadPreferences(): UserPreferences {
  const stored: UserPreferences & { language?: unknown } = readJsonObject(PREFERENCES_FILE) ?? {};
  // Written by older versions.
  const { language: _, ...preferences } = stored;
  return preferences;
}

export function savePreferences(preferences: UserPreferences): void {
  preferences.updatedAt = Date.now();
  writeUserFile(PREFERENCES_FILE, preferences);
}

/** Changes the given fields; `location` and `diffViewer` key by key. */
export function updatePreferences(update: UserPreferences): UserPreferences {
  const current = loadPreferences();
  const merged = { ...current, ...update };
  if (current.location || update.location) merged.location = { ...current.location, ...update.location };
  if (current.diffViewer || update.diffViewer) merged.diffViewer = { ...current.diffViewer, ...update.diffViewer };
  savePreferences(merged);
  return merged;
}

export function getPreferencesPath(): string {
  return PREFERENCES_FILE;
}

export function getPersistedUiLanguage(): LanguageCode | undefined {
  const { uiLanguage } = loadPreferences();
  return isLanguageCode(uiLanguage) ? uiLanguage : undefined;
}

export function setPersistedUiLanguage(language: string): void {
  const preferences = loadPreferences();
  if (preferences.uiLanguage !== language) savePreferences({ ...preferences, uiLanguage: language });
}

/** The language in which session titles are written, by its own name. */
export function resolveTitleLanguageName(): string | undefined {
  const language = getPersistedUiLanguage();
  return language && LANGUAGES[language].nativeName;
}

export function getCoAuthorPreference(): boolean {
  return loadPreferences().includeCoAuthoredBy !== false;
}

/** The block about the user in an agent's system prompt, or "" when there is nothing to say. */
export function formatPreferencesForPrompt(): string {
  const preferences = loadPreferences();
  const { name, timezone, location, notes } = preferences;
  const hasPersonalPart = Boolean(name || timezone || location || notes);
  if (Object.keys(preferences).length === 0 || (!hasPersonalPart && interfaceLanguage() === 'en')) return '';

  // The file is the user's to edit, so a value may be of any type.
  const line = (value: unknown) => sanitizePromptLine(String(value), BLOCK_TAG);
  const place = locationParts(location).map(line).join(', ');
  return [
    '<user_preferences>',
    'The user/app supplied these preferences. Follow them unless they conflict with higher-priority system, developer, tool, safety, or permission instructions.',
    '',
    ...(name ? [`- Name: ${line(name)}`] : []),
    ...(timezone ? [`- Timezone: ${line(timezone)}`] : []),
    ...(place ? [`- Location: ${place}`] : []),
    `- Preferred response language (from app UI): ${line(interfaceLanguageName())}`,
    ...(notes ? ['', '### Notes about this user', sanitizePromptBody(String(notes), BLOCK_TAG)] : []),
    '</user_preferences>',
    '',
  ].join('\n');
}

/** The preferences as Markdown for the user. */
export function formatPreferencesDisplay(): string {
  const { name, timezone, location, notes, updatedAt } = loadPreferences();
  const place = locationParts(location).join(', ');
  const saved = [
    `- Name: ${name || '(not set)'}`,
    `- Timezone: ${timezone || '(not set)'}`,
    `- Location: ${place || '(not set)'}`,
    `- Language: ${interfaceLanguageName()} (via Appearance settings)`,
    ...(notes ? ['', '**Notes**', notes] : []),
    ...(updatedAt ? ['', `_Last updated: ${new Date(updatedAt).toLocaleString()}_`] : []),
  ];
  return [
    '**Your Preferences**',
    '',
    'Your preferences help personalise your experience. The assistant uses these to provide more relevant responses (e.g., timezone for scheduling, language for communication).',
    '',
    ...(name || timezone || place || notes ? saved : ['**Status:** Nothing saved yet.']),
    '',
    `**How to update:** Just tell the assistant (e.g., "My name is Alex" or "I'm in London, GMT timezone").`,
    `**Config file:** \`${PREFERENCES_FILE}\``,
  ].join('\n');
}

function locationParts(location: UserLocation | undefined): string[] {
  return [location?.city, location?.region, location?.country].flatMap((part) => part || []);
}

function interfaceLanguage(): string {
  return i18next.resolvedLanguage ?? 'en';
}

function interfaceLanguageName(): string {
  const code = interfaceLanguage();
  return isLanguageCode(code) ? LANGUAGES[code].nativeName : 'English';
}
