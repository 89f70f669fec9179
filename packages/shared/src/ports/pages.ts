/** Pages that agents build and keep up to date. */
export interface PagesPort {
  loadWorkspacePages(workspaceRootPath: string): LoadedPage[];
  /** Sets the pages of a project that is to be deleted free; answers how many there were. */
  unbindProjectFromPages?(workspaceRootPath: string, projectId: string): number;
  /** Undefined when agents can't have pages. */
  buildPagesToolCallbacks(options: PagesToolOptions): PagesToolCallbacks | undefined;
}

export interface LoadedPage {
  config: PageConfig;
  folderPath: string;
  contentPath: string;
  dataPath: string;
  snapshotPath: string;
  workspaceRootPath: string;
  workspaceId: string;
}

/** `page.json`; further fields belong to the pages themselves. */
export interface PageConfig {
  id: string;
  slug: string;
  name: string;
  description?: string | undefined;
  kind: 'static' | 'interactive' | 'live';
  projectId?: string | undefined;
  createdAt: number;
  updatedAt: number;
  [field: string]: unknown;
}

export interface PagesToolOptions {
  workspaceId: string;
  workspaceRootPath: string;
  log?: ((line: string) => void) | undefined;
  /** Awaited after every change; a failure is only logged. */
  onPagesMutated?: ((pageSlug: string) => Promise<void>) | undefined;
  /** The page's HTML was written. */
  onContentChanged?: ((pageSlug: string) => void) | undefined;
}

/** The page tools of one session; the results go to the model as they are. */
export interface PagesToolCallbacks {
  listPages(): Promise<unknown[]>;
  getPage(slug: string, options?: { includeContent?: boolean }): Promise<unknown>;
  createPage(input: Record<string, unknown>): Promise<unknown>;
  updatePage(slug: string, input: Record<string, unknown>): Promise<unknown>;
  writePageData(slug: string, input: Record<string, unknown>): Promise<unknown>;
  deletePage(slug: string): Promise<unknown>;
}

export const noPages: PagesPort = {
  loadWorkspacePages: () => [],
  buildPagesToolCallbacks: () => undefined,
};
