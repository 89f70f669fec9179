/** What is known about the tool call whose result is too large. */
export interface LargeResponseContext {
  toolName: string;
  input?: Record<string, unknown>;
  /** An endpoint path; labels the saved file. */
  path?: string;
  /** The agent's stated goal for the call. */
  intent?: string;
  /** The user's current message; stands in for a missing intent. */
  userRequest?: string;
}

/** Answers a prompt with a small model's text, or nothing. May fail. */
export type SummarizeCallback = (prompt: string) => Promise<string | null | undefined>;

export interface LargeResultFilterInput {
  /** The whole result. */
  text: string;
  context: LargeResponseContext;
  /** Characters that the excerpt may have. */
  budgetChars: number;
  /** Absolute path of the saved result. */
  filePath: string;
  sessionId: string;
}

/** The parts of a result that serve the agent's goal. */
export interface LargeResultExcerpt {
  /** With its own markers for what is left out. */
  text: string;
  /** Number of parts kept. */
  kept: number;
  /** Number of parts the result was split into. */
  total: number;
}

/** Picks the relevant parts of a result, or answers nothing. */
export type LargeResultFilter = (input: LargeResultFilterInput) => Promise<LargeResultExcerpt | undefined>;
