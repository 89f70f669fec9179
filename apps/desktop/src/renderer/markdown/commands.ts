import { createContext } from 'react';

/** A command of a shell block that the reader wants to run. */
export interface MarkdownCommand {
  type: 'shell';
  /** Without prompts; several are on lines of their own. */
  command: string;
}

/** Runs what the reader starts from an answer. Without one, shell blocks have no button for it. */
export const MarkdownCommandContext = createContext<((command: MarkdownCommand) => void) | null>(null);
