import { z } from 'zod';

/** A rule with an optional note for whoever reads the file. */
const PatternSchema = z.union([z.string(), z.object({ pattern: z.string(), comment: z.string().optional() })]);

const ApiEndpointRuleSchema = z.object({
  method: z.enum(['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD', 'OPTIONS']),
  /** Regular expression for the request path. */
  path: z.string(),
  comment: z.string().optional(),
});

const BlockedCommandHintSchema = z.object({
  /** Base name of the command, such as "printf". */
  command: z.string(),
  reason: z.string(),
  context: z.string().optional(),
  tryInstead: z.array(z.string()).optional(),
  example: z.string().optional(),
  /** Regular expression; the hint is only for commands that do not match it. */
  whenNotMatching: z.string().optional(),
});

/** The format of every permission rule file. Rules only ever allow more. */
export const PermissionsConfigSchema = z.object({
  /** Date of the rule set, YYYY-MM-DD; read from the application default only. */
  version: z.string().optional(),
  allowedBashPatterns: z.array(PatternSchema).optional(),
  allowedMcpPatterns: z.array(PatternSchema).optional(),
  allowedApiEndpoints: z.array(ApiEndpointRuleSchema).optional(),
  /** Globs of paths that may be written unasked. */
  allowedWritePaths: z.array(PatternSchema).optional(),
  /** Shown in the settings; what Explore blocks is fixed. */
  blockedTools: z.array(PatternSchema).optional(),
  blockedCommandHints: z.array(BlockedCommandHintSchema).optional(),
});

export type PermissionsConfig = z.infer<typeof PermissionsConfigSchema>;
export type PermissionPattern = z.infer<typeof PatternSchema>;
export type ApiEndpointRule = z.infer<typeof ApiEndpointRuleSchema>;
export type BlockedCommandHint = z.infer<typeof BlockedCommandHintSchema>;

export interface CompiledBashPattern {
  regex: RegExp;
  /** The expression as the rule file has it. */
  source: string;
  comment?: string | undefined;
}

export interface CompiledApiEndpointRule {
  method: ApiEndpointRule['method'];
  pathPattern: RegExp;
}

export interface CompiledBlockedCommandHint extends BlockedCommandHint {
  whenNotMatchingRegex?: RegExp | undefined;
}

/** Names a merged set of rules: a workspace and the sources whose rule files apply. */
export interface PermissionsContext {
  workspaceRootPath: string;
  activeSourceSlugs?: readonly string[] | undefined;
}

/** The rules of one context. Shared by all readers, so nobody changes it. */
export interface MergedPermissionsConfig {
  readonly blockedTools: ReadonlySet<string>;
  readonly readOnlyBashPatterns: readonly CompiledBashPattern[];
  readonly blockedCommandHints: readonly CompiledBlockedCommandHint[];
  /** Tested against the full name of an MCP tool. */
  readonly readOnlyMcpPatterns: readonly RegExp[];
  /** Lower-case verbs that make an MCP tool a reading one. */
  readonly readOnlyMcpVerbs: readonly string[];
  readonly allowedApiEndpoints: readonly CompiledApiEndpointRule[];
  readonly allowedWritePaths?: readonly string[];
  /** Name of the mode that refuses, for refusal texts. */
  readonly displayName: string;
  readonly shortcutHint: string;
  /** Files that refusal texts point to; absent in the built-in rules. */
  readonly permissionPaths?: {
    readonly workspacePath: string;
    readonly appDefaultPath: string;
    readonly docsPath: string;
  };
}

/** Compiles an expression of a rule file; null when it is none. */
export function compileRegex(pattern: string): RegExp | null {
  try {
    return new RegExp(pattern);
  } catch {
    return null;
  }
}

export function patternText(entry: PermissionPattern): string {
  return typeof entry === 'string' ? entry : entry.pattern;
}

/** One text for each expression that does not compile, opening with its place and a colon. */
export function validatePermissionsConfig(config: PermissionsConfig): string[] {
  const errors: string[] = [];
  const check = (place: string, pattern: string | undefined) => {
    if (pattern && !compileRegex(pattern)) errors.push(`${place}: Invalid regex pattern: ${pattern}`);
  };
  for (const list of ['allowedBashPatterns', 'allowedMcpPatterns'] as const) {
    config[list]?.forEach((entry, i) => {
      check(`${list}[${i}]`, patternText(entry));
    });
  }
  config.allowedApiEndpoints?.forEach((rule, i) => {
    check(`allowedApiEndpoints[${i}].path`, rule.path);
  });
  config.blockedCommandHints?.forEach((hint, i) => {
    check(`blockedCommandHints[${i}].whenNotMatching`, hint.whenNotMatching);
  });
  return errors;
}
