/** One finding in a configuration file. */
export interface ValidationIssue {
  /** Name for people, relative to the configuration folder or the workspace: "sources/github/permissions.json". */
  file: string;
  /** Place in the file: "" for the file as a whole, "root" for a rule on the whole document. */
  path: string;
  message: string;
  /** Only errors make a file invalid. */
  severity: 'error' | 'warning';
  suggestion?: string;
}

export interface ValidationResult {
  /** True exactly when there are no errors. */
  valid: boolean;
  errors: ValidationIssue[];
  warnings: ValidationIssue[];
}
