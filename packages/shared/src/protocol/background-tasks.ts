/** What a window shows of the work that an agent started in the background. */
export type BackgroundTaskOutput =
  | {
      kind: 'text';
      text: string;
      /** Older output is cut off. */
      truncated: boolean;
    }
  | {
      kind: 'agent';
      /** The sub-agent's latest text. */
      message: string | null;
      /** Its latest tool calls, oldest first. */
      steps: BackgroundTaskStep[];
      truncated: boolean;
    };

export interface BackgroundTaskStep {
  tool: string;
  label?: string | undefined;
}

export interface BackgroundTaskStopResult {
  success: boolean;
  error?: 'Session not found' | 'not-running' | 'failed' | undefined;
}
