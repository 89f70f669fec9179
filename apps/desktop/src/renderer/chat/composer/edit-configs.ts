/** What the agent is asked to change, for `EditPopover`. */
export interface EditConfig {
  context: {
    /** Names the thing in the request, such as "Label Configuration". */
    label: string;
    /** The file or folder to change. */
    filePath: string;
    /** What the agent must know about it. */
    instructions: string;
  };
  displayLabel: string;
  example?: string | undefined;
  overridePlaceholder?: string | undefined;
}

/**
 * `parameter` is the path that the context is about: mostly the workspace's folder, for one source or skill its folder.
 * Throws for an unknown key.
 */
export function getEditConfig(key: string, _parameter: string): EditConfig {
  throw new Error(`Unknown edit context key: ${key}. Add it to EDIT_CONFIGS in EditPopover`);
}
