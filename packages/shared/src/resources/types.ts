import type { ValidationResult } from '../config/validation-types.ts';
import type { AutomationMatcher } from '../ports/automations.ts';
import type { BundleFile } from '../utils/bundle-files.ts';

/** Chosen sources, skills and automations of a workspace in one document, without secrets. */
export interface ResourceBundle {
  version: 1;
  exportedAt: number;
  /** Name of the workspace that it comes from. */
  sourceWorkspace?: string | undefined;
  /** A kind that was not chosen is absent. */
  resources: {
    sources?: SourceEntry[] | undefined;
    skills?: SkillEntry[] | undefined;
    automations?: AutomationEntry[] | undefined;
  };
}

export interface SourceEntry {
  slug: string;
  /** The source's record. */
  config: Record<string, unknown>;
  /** Everything else in its folder. */
  files: BundleFile[];
}

export interface SkillEntry {
  slug: string;
  /** One of them is `SKILL.md`. */
  files: BundleFile[];
}

export interface AutomationEntry {
  id: string;
  name?: string | undefined;
  event: string;
  matcher: AutomationMatcher;
}

export interface ResourceExportOptions {
  sources?: 'all' | string[] | undefined;
  skills?: 'all' | string[] | undefined;
  /** Ids or names. */
  automations?: boolean | 'all' | string[] | undefined;
}

/** What happens to a resource that the workspace has already. */
export type ResourceImportMode = 'skip' | 'overwrite';

export interface ResourceImportResult {
  sources: ImportBucketResult;
  skills: ImportBucketResult;
  automations: ImportBucketResult;
}

export interface ImportBucketResult {
  /** Slugs, or the names of automations. */
  imported: string[];
  skipped: string[];
  failed: { id: string; error: string }[];
  warnings: string[];
}

/** What the owners of the records know about them. */
export interface ResourceKinds {
  /** Null when there is no usable record. */
  loadSourceConfig(workspaceRootPath: string, slug: string): object | null;
  validateSourceConfig(config: unknown): ValidationResult;
  isValidSkillSlug(slug: string): boolean;
  isAutomationEvent(name: string): boolean;
  /** `config` is the record with the event names of today. */
  validateAutomationsConfig(value: unknown): {
    valid: boolean;
    errors: string[];
    config: AutomationsRecord | null;
  };
}

/** The file `automations.json`. */
export interface AutomationsRecord {
  version?: number | undefined;
  /** By event. */
  automations: Record<string, AutomationMatcher[]>;
}
