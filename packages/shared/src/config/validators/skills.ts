/*
 * Checks workspace skills and returns what it finds as validation reports. Checking one skill
 * resolves its folder first, then passes the text of SKILL.md to the content check, and adds a
 * warning when the folder holds no icon. The content check needs only text and a slug, so it also
 * serves text that is not on disk. Checking the whole workspace repeats the single check for its
 * skill folders.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { parse } from 'yaml';
import { z } from 'zod';
import { stripBom } from '../../utils/files.ts';
import { toPortablePath } from '../../utils/paths.ts';
import { isSafeSlugSegment } from '../../utils/slug.ts';
import { getWorkspaceSkillsPath } from '../../workspaces/paths.ts';
import { CONFIG_DIR, joinQuenlowManagedPath } from '../paths.ts';
import type { ValidationIssue, ValidationResult } from '../validation-types.ts';
import {
  errorIssue,
  mergeReports,
  reasonOf,
  reportOf,
  validateFile,
  validateFolders,
  validateValue,
  warningIssue,
} from './report.ts';

const SLUG = /^[a-z0-9-]+$/;
const ICONS = ['icon.svg', 'icon.png', 'icon.jpg', 'icon.jpeg'];

const SkillMetadataSchema = z.object({
  name: z.string().min(1, "Add a 'name' field with a human-readable title (e.g., 'Git Commit Helper')"),
  description: z
    .string()
    .min(1, "Add a 'description' field explaining what this skill does and when to use it (1-2 sentences)"),
  globs: z.array(z.string()).optional(),
  alwaysAllow: z.array(z.string()).optional(),
});

export function validateSkill(workspaceRootPath: string, slug: string): ValidationResult {
  const file = `skills/${slug}/SKILL.md`;
  const skills = getWorkspaceSkillsPath(workspaceRootPath);
  // An unusable slug yields false before a path is built from it, and is then reported just like a
  // folder that does not exist.
  const folder = isSafeSlugSegment(slug) && joinQuenlowManagedPath(skills, slug);
  if (!folder || !existsSync(folder)) {
    return reportOf([errorIssue(`skills/${slug}`, '', `Skill folder '${slug}' does not exist`)]);
  }
  return validateFile(
    joinQuenlowManagedPath(folder, 'SKILL.md'),
    errorIssue(file, '', 'SKILL.md not found', 'Create a SKILL.md file with YAML frontmatter'),
    (text) => {
      const report = validateSkillContent(text, slug);
      // One of the four names is enough, and the folder is searched only after SKILL.md has been
      // read.
      if (ICONS.some((name) => existsSync(joinQuenlowManagedPath(folder, name)))) return report;
      return mergeReports([report, reportOf([missingIcon(slug)])]);
    },
  );
}

function missingIcon(slug: string): ValidationIssue {
  const search = `Search for '${slug.replaceAll('-', ' ')} icon' on lucide.dev, heroicons.com or simpleicons.org`;
  return warningIssue(`skills/${slug}/`, 'icon', 'No icon found', `${search}. Save as icon.svg in the skill folder.`);
}

export function validateSkillContent(text: string, slug: string): ValidationResult {
  const file = `skills/${slug}/SKILL.md`;
  const { frontMatter, body } = splitFrontMatter(text);
  let metadata: unknown;
  try {
    // Empty front matter parses to null. The empty object in its place lets the schema report the
    // missing fields by name.
    metadata = parse(frontMatter) ?? {};
  } catch (error) {
    const reference = `See ${toPortablePath(join(CONFIG_DIR, 'docs/skills.md'))} for SKILL.md format reference`;
    return reportOf([errorIssue(file, 'frontmatter', `Invalid YAML frontmatter: ${reasonOf(error)}`, reference)]);
  }

  const slugIssue = errorIssue(
    `skills/${slug}`,
    'slug',
    'Slug must be lowercase alphanumeric with hyphens',
    `Rename folder to '${suggestSlug(slug)}'`,
  );
  const bodyIssue = errorIssue(
    file,
    'content',
    'Skill content is empty (nothing after frontmatter)',
    'Add instructions after the frontmatter describing what the skill should do',
  );
  return mergeReports([
    reportOf(SLUG.test(slug) ? [] : [slugIssue]),
    validateValue(metadata, file, SkillMetadataSchema),
    reportOf(body.trim() ? [] : [bodyIssue]),
  ]);
}

/** The block between a first line "---" and the next one. A text without it is all body. */
function splitFrontMatter(text: string): { frontMatter: string; body: string } {
  // A byte order mark before the first "---" would keep the anchored pattern below from matching.
  const content = stripBom(text);
  // The inner group is empty or ends in a newline, so the closing "---" must begin a line.
  // "---\nname: A\n---\nHi" gives a block of 16 characters, the front matter "name: A\n" and the
  // body "Hi".
  const [block = '', frontMatter = ''] = /^---[ \t]*\r?\n((?:[\s\S]*?\n)??)---[ \t]*(?:\r?\n|$)/.exec(content) ?? [];
  return { frontMatter, body: content.slice(block.length) };
}

/**
 * "My_-Skill!" becomes "my_-skill!", "my--skill-", "my-skill-" and then "my-skill". Runs are
 * collapsed before trimming, so removing one hyphen at each end is enough. A slug with no usable
 * character falls back to the fixed name.
 */
function suggestSlug(slug: string): string {
  const suggestion = slug
    .toLowerCase()
    .replace(/[^a-z0-9-]+/g, '-')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '');
  return suggestion || 'valid-slug-name';
}

export function validateAllSkills(workspaceRootPath: string): ValidationResult {
  return validateFolders(
    getWorkspaceSkillsPath(workspaceRootPath),
    'skills/',
    { missing: 'Skills directory does not exist (no skills configured)', empty: 'No skills configured' },
    (slug) => validateSkill(workspaceRootPath, slug),
  );
}
