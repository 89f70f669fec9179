import { join } from 'node:path';
import { joinQuenlowManagedPath, resolveQuenlowHome } from '../config/paths.ts';

/** The plugin name under which project and global skills are addressed. */
export const AGENTS_PLUGIN_NAME = '.agents';

/** The skills folder inside a project's working directory. */
export const PROJECT_AGENT_SKILLS_DIR = '.agents/skills';

/** The skills that every workspace has. */
export const GLOBAL_AGENT_SKILLS_DIR =
  process.env.ORVIK_GLOBAL_SKILLS_DIR?.trim() || join(resolveQuenlowHome(), '.agents', 'skills');

/** @contract */
export class InvalidSkillSlugError extends Error {
  constructor(slug: string) {
    super(`Invalid skill slug: ${JSON.stringify(slug.slice(0, 100))}`);
    this.name = 'InvalidSkillSlugError';
  }
}

/** A skill's folder in its workspace. Throws for a slug of another form. */
export function getWorkspaceSkillPath(workspaceRootPath: string, slug: string): string {
  if (!/^[a-z0-9_](?:[a-z0-9_-]*[a-z0-9_])?$/.test(slug)) throw new InvalidSkillSlugError(slug);
  return joinQuenlowManagedPath(workspaceRootPath, 'skills', slug);
}
