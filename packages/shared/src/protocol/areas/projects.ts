import type { AssetUpload } from '../../projects/assets.ts';
import type { LoadedProject, ProjectAsset, ProjectConfig, ProjectInput } from '../../projects/types.ts';

/** Where a workspace is asked for, its id and its name both do. */
export interface ProjectRequests {
  'projects:get': (workspace: string) => LoadedProject[];
  'projects:getOne': (workspace: string, slugOrId: string) => LoadedProject | null;
  /** A blank name becomes "New Project". */
  'projects:create': (workspace: string, input: ProjectInput) => ProjectConfig;
  'projects:update': (workspace: string, slug: string, patch: Partial<ProjectConfig>) => ProjectConfig;
  /** Sessions and pages of the project stay, without it. */
  'projects:delete': (workspace: string, slug: string) => void;
  /** Newest first. */
  'projects:listAssets': (workspace: string, slug: string) => ProjectAsset[];
  'projects:uploadAsset': (workspace: string, slug: string, upload: AssetUpload) => ProjectAsset;
  'projects:deleteAsset': (workspace: string, slug: string, filename: string) => void;
}

export interface ProjectPushes {
  'projects:changed': [workspaceId: string, projects: LoadedProject[]];
}
