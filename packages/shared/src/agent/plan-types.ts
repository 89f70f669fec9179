/*
 * Holds two tables of texts for a mode change, one for the user and one for the model, built once
 * when the module loads. Mode names are taken from the mode configuration, so a changed display
 * name reaches both tables, including the guarded prompt, which also names the allow-all mode. The
 * `Record` type makes the compiler reject a table that lacks a mode.
 */
import { PERMISSION_MODE_CONFIG, type PermissionMode } from './mode-types.ts';

/**
 * 'allow-all' is no valid identifier and needs another name here; the tables still use the
 * original key.
 */
const { safe, ask, guarded, 'allow-all': execute } = PERMISSION_MODE_CONFIG;

/**
 * What the user reads after a mode change.
 * @contract
 */
export const PERMISSION_MODE_MESSAGES: Readonly<Record<PermissionMode, string>> = {
  safe: `${safe.displayName} mode active. Read-only exploration enabled.`,
  ask: `${ask.displayName} mode active. Prompts for dangerous operations.`,
  guarded: `${guarded.displayName} mode active. Operations run without prompts unless the decision model flags one as risky.`,
  'allow-all': `${execute.displayName} mode active. All operations permitted.`,
};

/**
 * What the model reads after a mode change.
 * @contract
 */
export const PERMISSION_MODE_PROMPTS: Readonly<Record<PermissionMode, string>> = {
  safe: `The user has switched to ${safe.displayName} mode (read-only). You can read files, search, and explore the codebase, but write operations (Bash, Write, Edit, API calls) are blocked. Focus on understanding and explaining rather than making changes.`,
  ask: `The user has switched to ${ask.displayName} mode. Most operations are allowed, but dangerous bash commands will prompt for user approval. You have access to write operations.`,
  guarded: `The user has switched to ${guarded.displayName} mode. Operations run without prompts, as in ${execute.displayName} mode, except that a command or tool call which the decision model judges hard to undo, reaching outside the project, or reaching other people or services asks the user first. A denied call means that the user declined it.`,
  'allow-all': `The user has switched to ${execute.displayName} mode. All operations are permitted without prompts. Use with care.`,
};
