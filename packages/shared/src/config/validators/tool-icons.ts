/*
 * Checks the map from command-line tools to icon files, as text or as installed on disk. The text
 * check applies the schema and then looks for clashes between tools and for unusual file
 * extensions. The disk check adds a second, more lenient pass over the same text to find icon
 * files that are missing, so that a fault in one entry does not hide missing icons in others.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { toPortablePath } from '../../utils/paths.ts';
import { getToolIconsDir } from '../tool-icons.ts';
import type { ValidationIssue, ValidationResult } from '../validation-types.ts';
import { errorIssue, mergeReports, reportOf, validateFile, validateJson, warningIssue } from './report.ts';

const FILE = 'tool-icons/tool-icons.json';
const EXTENSIONS = ['.png', '.ico', '.svg', '.jpg', '.jpeg'];

const ToolIconsSchema = z.object({
  version: z.int().min(1, 'Version must be a positive integer'),
  tools: z.array(
    z.object({
      id: z
        .string()
        .min(1, 'Tool ID is required')
        .regex(/^[a-z0-9-]+$/, 'ID must be lowercase alphanumeric with hyphens (e.g., "my-tool")'),
      displayName: z.string().min(1, 'Display name is required'),
      icon: z.string().min(1, 'Icon filename is required'),
      commands: z.array(z.string().min(1)).min(1, 'At least one command is required'),
    }),
  ),
});

type ToolIcons = z.infer<typeof ToolIconsSchema>;

/** As much of the file as it takes to look for the icons, whatever else is wrong with it. */
const IconNamesSchema = z.object({
  tools: z.array(z.object({ id: z.unknown(), icon: z.string() }).catch({ id: '', icon: '' })),
});

export function validateToolIconsContent(text: string): ValidationResult {
  return validateJson(text, FILE, ToolIconsSchema, ({ tools }) => [
    ...duplicateIds(tools),
    ...sharedCommands(tools),
    ...unknownExtensions(tools),
  ]);
}

/** Validates the installed map and looks for the icons that it names. */
export function validateToolIcons(): ValidationResult {
  // This is only a warning, as the application works with defaults when there is no file.
  const missing = warningIssue(FILE, '', 'Tool icons config does not exist (using defaults)');
  // Only the warnings of the second pass are kept. Its errors would repeat what the first pass
  // already says about the same text.
  return validateFile(join(getToolIconsDir(), 'tool-icons.json'), missing, (text) =>
    mergeReports([
      validateToolIconsContent(text),
      reportOf(validateJson(text, FILE, IconNamesSchema, missingIcons).warnings),
    ]),
  );
}

/**
 * The first tool with an ID is accepted, and each later one with the same ID is reported.
 */
function duplicateIds(tools: ToolIcons['tools']): ValidationIssue[] {
  const seen = new Set<string>();
  return tools.flatMap(({ id }) => {
    if (seen.has(id)) {
      return [errorIssue(FILE, `tools[id=${id}]`, `Duplicate tool ID '${id}'`, 'Each tool must have a unique ID')];
    }
    seen.add(id);
    return [];
  });
}

/**
 * The first tool to list a command stays its owner. If "git" lists git and "gh" lists gh and git,
 * the warning falls on "gh" and names "git"; a third claimant would also be told of "git".
 */
function sharedCommands(tools: ToolIcons['tools']): ValidationIssue[] {
  const owners = new Map<string, string>();
  return tools.flatMap(({ id, commands }) =>
    commands.flatMap((command) => {
      const owner = owners.get(command);
      if (owner === undefined) {
        owners.set(command, id);
        return [];
      }
      return warningIssue(
        FILE,
        `tools[id=${id}].commands`,
        `Command '${command}' is also mapped by tool '${owner}'`,
        'Commands should be unique across tools for unambiguous icon resolution',
      );
    }),
  );
}

function unknownExtensions(tools: ToolIcons['tools']): ValidationIssue[] {
  return tools.flatMap(({ id, icon }) => {
    // Takes the text from the last dot on, in lower case: "logo.min.PNG" gives ".png", which is
    // accepted. A name without a dot gives an empty extension and so a warning.
    const extension = /\.[^.]*$/.exec(icon)?.[0].toLowerCase() ?? '';
    if (EXTENSIONS.includes(extension)) return [];
    return warningIssue(
      FILE,
      `tools[id=${id}].icon`,
      `Icon '${icon}' has unrecognized extension '${extension}'`,
      'Supported formats: .png, .ico, .svg, .jpg',
    );
  });
}

function missingIcons({ tools }: z.infer<typeof IconNamesSchema>): ValidationIssue[] {
  const folder = getToolIconsDir();
  return tools.flatMap(({ id, icon }) => {
    // An empty name stands for an entry that the lenient schema could not read, or is empty in the
    // file itself. The full schema reports both, so nothing is added here.
    if (!icon || existsSync(join(folder, icon))) return [];
    return warningIssue(
      `tool-icons/${icon}`,
      `tools[id=${id}].icon`,
      `Icon file '${icon}' not found in tool-icons directory`,
      `Place '${icon}' in ${toPortablePath(folder)}/`,
    );
  });
}
