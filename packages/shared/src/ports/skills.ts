/** Written instructions that a user can mention, and the plugins that bring them. */
export interface SkillsPort {
  /** Null when the skill is missing, unreadable or switched off. */
  loadSkill(workspaceRootPath: string, slug: string): LoadedSkill | null;
  /** Looks in the global, the workspace's and the project's skills; the last one found counts. */
  loadSkillBySlug(workspaceRootPath: string, slug: string, projectRootPath?: string): LoadedSkill | null;
  loadAllSkills(workspaceRootPath: string, projectRootPath?: string): LoadedSkill[];
  /** The skills that come with the application. */
  loadBundledPluginSkills(workspaceRootPath: string): LoadedSkill[];
  invalidateSkillsCache(): void;
  skillNeedsIconDownload(skill: LoadedSkill): boolean;
  /** Resolves to the written file, or to null. */
  downloadSkillIcon(skillPath: string, iconUrl: string): Promise<string | null>;
  /** Throws when the plugin registry cannot be read. */
  evaluatePluginComponentAccess(
    workspaceRootPath: string,
    kind: PluginComponentKind,
    id: string,
  ): PluginComponentAccess;
  isBundledBaselineComponent(kind: PluginComponentKind, id: string): boolean;
}

export type PluginComponentKind = 'skill' | 'source' | 'tool' | 'executable' | 'automation' | 'role' | 'connector';

export interface PluginComponentAccess {
  /** Some plugin of the workspace lists the component. */
  managed: boolean;
  /** At least one owner is installed, enabled and complete. */
  allowed: boolean;
  ownerPluginIds: string[];
}

export interface LoadedSkill {
  slug: string;
  metadata: SkillMetadata;
  /** The text below the front matter. */
  content: string;
  iconPath?: string | undefined;
  /** The skill's folder, which holds `SKILL.md`. */
  path: string;
  source: 'global' | 'workspace' | 'project';
}

export interface SkillMetadata {
  name: string;
  description: string;
  globs?: string[] | undefined;
  alwaysAllow?: string[] | undefined;
  icon?: string | undefined;
  /** Sources to switch on when the skill is used. */
  requiredSources?: string[] | undefined;
}

export const noSkills: SkillsPort = {
  loadSkill: () => null,
  loadSkillBySlug: () => null,
  loadAllSkills: () => [],
  loadBundledPluginSkills: () => [],
  invalidateSkillsCache: () => {},
  skillNeedsIconDownload: () => false,
  downloadSkillIcon: async () => null,
  evaluatePluginComponentAccess: () => ({
    managed: false,
    allowed: true,
    ownerPluginIds: [],
  }),
  isBundledBaselineComponent: () => false,
};
