/** The file `config.json` in a project's folder. */
export interface ProjectConfig {
  /** "proj_" and eight hexadecimal digits. Sessions refer to it. */
  id: string;
  /** Name of the project's folder, made from the first name and never changed. */
  slug: string;
  name: string;
  description?: string | undefined;
  /** Absolute in memory, "~/..." in the file where it lies under the home folder. */
  workingDirectory?: string | undefined;
  /** Longer text for agents. */
  details?: string | undefined;
  colorTheme?: string | undefined;
  createdAt: number;
  updatedAt: number;
}

export type ProjectInput = Pick<ProjectConfig, 'name' | 'description' | 'workingDirectory' | 'details' | 'colorTheme'>;

export interface LoadedProject {
  config: ProjectConfig;
  folderPath: string;
  assetsPath: string;
  workspaceRootPath: string;
  /** Name of the workspace's folder. */
  workspaceId: string;
}

/** A reference file of a project. */
export interface ProjectAsset {
  filename: string;
  sizeBytes: number;
  mimeType: string;
  uploadedAt: number;
  absolutePath: string;
}
