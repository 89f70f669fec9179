import type { CreateSessionOptions } from '../protocol/session-records.ts';

/** Tasks that run as a graph of sessions. */
export interface TasksPort {
  parseTaskSpec(spec: unknown): { success: true; spec: TaskSpec } | { success: false; errors: string[] };
  /** Saves the task and creates its orchestrator session. */
  createTaskFromSpec(
    host: TaskHost,
    workspaceId: string,
    workspaceRootPath: string,
    spec: TaskSpec,
    options?: { save?: boolean },
  ): Promise<{
    slug: string;
    orchestratorSessionId: string;
    taskLabelId?: string | undefined;
    warnings: string[];
  }>;
  listTaskSlugs(workspaceRootPath: string): string[];
  uniqueTaskSlug(title: string, taken: ReadonlySet<string>): string;
  resolveCreateTaskProjectId(requested: string | undefined, ofSession: string | undefined): string | undefined;
}

/** A checked task specification; its fields belong to the tasks. */
export interface TaskSpec {
  id: string;
  title: string;
  [field: string]: unknown;
}

/** What creating a task needs of the session manager. */
export interface TaskHost {
  createSession(workspaceId: string, options: CreateSessionOptions): Promise<{ id: string }>;
  applyTaskLabel(sessionId: string): Promise<{ labelId: string } | undefined>;
  setSessionSources(sessionId: string, sourceSlugs: string[]): Promise<void>;
}

const UNAVAILABLE = 'Tasks are not available.';

export const noTasks: TasksPort = {
  parseTaskSpec: () => ({ success: false, errors: [UNAVAILABLE] }),
  createTaskFromSpec: async () => {
    throw new Error(UNAVAILABLE);
  },
  listTaskSlugs: () => [],
  uniqueTaskSlug: () => {
    throw new Error(UNAVAILABLE);
  },
  resolveCreateTaskProjectId: (requested, ofSession) => requested ?? ofSession,
};
