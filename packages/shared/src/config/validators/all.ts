/*
 * Runs the neighbouring validators in two ways: over files on disk, merged into one report, and
 * over text that is still to be written. For the second way a path first goes through one of the
 * two detect functions, and the detection it yields selects the content validator in
 * validateConfigFileContent. A path that is not recognised yields undefined, so there is nothing
 * to hand on. Automations are reached through a port, and noAutomations takes its place when the
 * caller passes none.
 */
import { AUTOMATIONS_CONFIG_FILE, type AutomationsPort, noAutomations } from '../../ports/automations.ts';
import { normalizePath } from '../../utils/paths.ts';
import { CONFIG_DIR } from '../paths.ts';
import type { ValidationResult } from '../validation-types.ts';
import { validateConfig, validatePreferences } from './app-files.ts';
import { validateLabels, validateLabelsContent } from './labels.ts';
import { validateAllPermissions, validatePermissionsContent } from './permissions.ts';
import { mergeReports } from './report.ts';
import { validateAllSkills, validateSkillContent } from './skills.ts';
import { validateAllSources, validateSourceConfigContent } from './sources.ts';
import { validateStatuses, validateStatusesContent } from './statuses.ts';
import { validateToolIcons, validateToolIconsContent } from './tool-icons.ts';

/** A configuration file that an agent is about to write, recognised by its path alone. */
export interface ConfigFileDetection {
  /**
   * Selects the validator in validateConfigFileContent. 'permissions' covers both the workspace's
   * own file, detected without a slug, and the file of a source, detected with one.
   */
  type: 'source' | 'skill' | 'statuses' | 'labels' | 'automations' | 'permissions' | 'tool-icons';
  /** Folder name of the source or skill. */
  slug?: string;
  /** Name for reports, relative to the workspace or the configuration folder. */
  displayFile: string;
}

/** Validates the application's files, the sources of one workspace and everything else of another. */
export function validateAll(
  sourcesRootPath?: string,
  workspaceRootPath?: string,
  automations: Pick<AutomationsPort, 'validateAutomations'> = noAutomations,
): ValidationResult {
  // The three application files are checked on every call. An undefined or empty root path leaves
  // out its group, so calling without arguments still gives a report.
  return mergeReports([
    validateConfig(),
    validatePreferences(),
    validateToolIcons(),
    ...(sourcesRootPath ? [validateAllSources(sourcesRootPath)] : []),
    ...(workspaceRootPath
      ? [
          validateAllSkills(workspaceRootPath),
          validateStatuses(workspaceRootPath),
          validateLabels(workspaceRootPath),
          automations.validateAutomations(workspaceRootPath),
          validateAllPermissions(workspaceRootPath),
        ]
      : []),
  ]);
}

/** Recognises the configuration files of a workspace. Paths are compared as written. */
export function detectConfigFileType(path: string, workspaceRootPath: string): ConfigFileDetection | undefined {
  const displayFile = pathInside(path, workspaceRootPath);
  switch (displayFile) {
    case undefined:
      return undefined;
    case 'statuses/config.json':
      return { type: 'statuses', displayFile };
    case 'labels/config.json':
      return { type: 'labels', displayFile };
    case AUTOMATIONS_CONFIG_FILE:
      return { type: 'automations', displayFile };
    case 'permissions.json':
      return { type: 'permissions', displayFile };
  }
  // Everything left must have exactly three segments: 'sources/github/config.json' gives folder
  // 'sources', slug 'github', file 'config.json' and an empty rest. A fourth segment or an empty
  // slug, as in 'sources//config.json', is not recognised.
  const [folder, slug, file, ...rest] = displayFile.split('/');
  if (!slug || rest.length > 0) return undefined;
  if (folder === 'sources' && file === 'config.json') return { type: 'source', slug, displayFile };
  if (folder === 'sources' && file === 'permissions.json') return { type: 'permissions', slug, displayFile };
  if (folder === 'skills' && file === 'SKILL.md') return { type: 'skill', slug, displayFile };
  return undefined;
}

/** Recognises the one file of the configuration folder that agents may write. */
export function detectAppConfigFileType(path: string): ConfigFileDetection | undefined {
  const displayFile = pathInside(path, CONFIG_DIR);
  return displayFile === 'tool-icons/tool-icons.json' ? { type: 'tool-icons', displayFile } : undefined;
}

/**
 * The prefix ends in exactly one added slash, so that '/w' does not claim
 * '/work/labels/config.json'. The folder itself lacks that slash and gives undefined.
 */
function pathInside(path: string, folder: string): string | undefined {
  const file = normalizePath(path);
  const prefix = `${normalizePath(folder).replace(/\/$/, '')}/`;
  return file.startsWith(prefix) ? file.slice(prefix.length) : undefined;
}

/** Validates the text that a recognised file would have. */
export function validateConfigFileContent(
  { type, slug = '', displayFile }: ConfigFileDetection,
  text: string,
  automations: Pick<AutomationsPort, 'validateAutomationsContent'> = noAutomations,
): ValidationResult {
  // Permissions take displayFile because one type stands for several files, and the name tells the
  // reader which one is meant. A new detection type needs a case here, since nothing is returned
  // after the switch.
  switch (type) {
    case 'source':
      return validateSourceConfigContent(text);
    case 'skill':
      return validateSkillContent(text, slug);
    case 'statuses':
      return validateStatusesContent(text);
    case 'labels':
      return validateLabelsContent(text);
    case 'automations':
      return automations.validateAutomationsContent(text, displayFile);
    case 'permissions':
      return validatePermissionsContent(text, displayFile);
    case 'tool-icons':
      return validateToolIconsContent(text);
  }
}
