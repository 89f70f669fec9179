/** What the application's command-line tool manages in one of its namespaces. */
export interface CliDomainPolicy {
  /** The first word after `orvik-agent`. */
  namespace: string;
  /**
   * Prints the usage of this namespace; the generated patterns let it run as a reading command.
   */
  helpCommand: string;
  /** Files and folders of the workspace that the domain owns: a path, one with "*" for a segment, or a folder's "/**". */
  workspacePathScopes: readonly string[];
  /**
   * Second words that change nothing. They are joined unescaped into a regular expression, so a
   * name must not contain characters that are special there. An action left out here, such as
   * `create`, gets no pattern.
   */
  readActions: readonly string[];
  /**
   * Complete command lines, unlike `readActions`, and they may include commands that write.
   */
  quickExamples: readonly string[];
  /** The scopes that shell commands may not touch directly. */
  bashGuardPaths?: readonly string[];
}

/**
 * One scope paired with the namespace that owns it. A domain with three scopes yields three
 * entries.
 */
export interface CliScopeEntry {
  namespace: string;
  scope: string;
}

/** Every list below keeps this order. */
const POLICIES: readonly CliDomainPolicy[] = [
  {
    namespace: 'label',
    helpCommand: 'orvik-agent label --help',
    workspacePathScopes: ['labels/**'],
    readActions: ['list', 'get', 'auto-rule-list', 'auto-rule-validate'],
    quickExamples: [
      'orvik-agent label list',
      'orvik-agent label create --name "Bug" --color "accent"',
      `orvik-agent label update bug --json '{"name":"Bug Report"}'`,
    ],
    bashGuardPaths: ['labels/**'],
  },
  {
    namespace: 'source',
    helpCommand: 'orvik-agent source --help',
    workspacePathScopes: ['sources/**'],
    readActions: ['list', 'get', 'validate', 'test', 'auth-help'],
    quickExamples: [
      'orvik-agent source list',
      'orvik-agent source get <slug>',
      'orvik-agent source update <slug> --json "{...}"',
      'orvik-agent source validate <slug>',
    ],
  },
  {
    namespace: 'skill',
    helpCommand: 'orvik-agent skill --help',
    workspacePathScopes: ['skills/**'],
    readActions: ['list', 'get', 'validate', 'where'],
    quickExamples: [
      'orvik-agent skill list',
      'orvik-agent skill get <slug>',
      'orvik-agent skill update <slug> --json "{...}"',
      'orvik-agent skill validate <slug>',
    ],
  },
  {
    namespace: 'automation',
    helpCommand: 'orvik-agent automation --help',
    workspacePathScopes: ['automations.json', 'automations-history.jsonl'],
    readActions: ['list', 'get', 'validate', 'history', 'last-executed', 'test', 'lint'],
    quickExamples: [
      'orvik-agent automation list',
      'orvik-agent automation create --event UserPromptSubmit --prompt "Summarize this prompt"',
      `orvik-agent automation update <id> --json '{"enabled":false}'`,
      'orvik-agent automation history <id> --limit 20',
      'orvik-agent automation validate',
    ],
    bashGuardPaths: ['automations.json', 'automations-history.jsonl'],
  },
  {
    namespace: 'permission',
    helpCommand: 'orvik-agent permission --help',
    workspacePathScopes: ['permissions.json', 'sources/*/permissions.json'],
    readActions: ['list', 'get', 'validate'],
    quickExamples: [
      'orvik-agent permission list',
      'orvik-agent permission get --source linear',
      'orvik-agent permission add-mcp-pattern "list" --comment "All list ops" --source linear',
      'orvik-agent permission validate',
    ],
    bashGuardPaths: ['permissions.json', 'sources/*/permissions.json'],
  },
  {
    namespace: 'theme',
    helpCommand: 'orvik-agent theme --help',
    workspacePathScopes: ['config.json', 'theme.json', 'themes/*.json'],
    readActions: ['get', 'validate', 'list-presets', 'get-preset'],
    quickExamples: [
      'orvik-agent theme get',
      'orvik-agent theme list-presets',
      'orvik-agent theme set-color-theme nord',
      'orvik-agent theme set-workspace-color-theme default',
      `orvik-agent theme set-override --json '{"accent":"#3b82f6"}'`,
    ],
    bashGuardPaths: ['config.json', 'theme.json', 'themes/*.json'],
  },
];

export const ORVIK_AGENTS_CLI_WORKSPACE_SCOPE_ENTRIES = scopeEntries((policy) => policy.workspacePathScopes);

/**
 * `source` and `skill` declare no guard paths and so have no entries here, though they own
 * workspace scopes.
 */
export const ORVIK_AGENTS_CLI_BASH_GUARD_SCOPE_ENTRIES = scopeEntries((policy) => policy.bashGuardPaths);

/** @contract */
export const ORVIK_AGENTS_CLI_OWNED_WORKSPACE_PATH_SCOPES = distinctScopes(ORVIK_AGENTS_CLI_WORKSPACE_SCOPE_ENTRIES);

/** @contract */
export const ORVIK_AGENTS_CLI_OWNED_BASH_GUARD_PATH_SCOPES = distinctScopes(ORVIK_AGENTS_CLI_BASH_GUARD_SCOPE_ENTRIES);

/**
 * The match is exact and case-sensitive: `label` finds a policy, `labels` gives undefined.
 */
export function getCliDomainPolicy(namespace: string): CliDomainPolicy | undefined {
  return POLICIES.find((policy) => policy.namespace === namespace);
}

/** Rules that let the tool's reading actions run, in the form of a permission file's bash patterns. */
export function getOrvikAgentReadOnlyBashPatterns(): { pattern: string; comment: string }[] {
  // Becomes `label|source|skill|automation|permission|theme`, so a new policy is covered by the
  // general help patterns without further changes.
  const namespaces = POLICIES.map((policy) => policy.namespace).join('|');
  // One pattern for each domain, then four for help and global flags. For `label` the first is
  // `^orvik-agent\s+label\s+(list|get|auto-rule-list|auto-rule-validate)\b`, which accepts
  // `orvik-agent label list` and rejects `orvik-agent label create`. The two patterns that end in
  // `\s*$` accept nothing after the tool's name or the namespace. Backslashes are doubled because
  // these are strings, not regex literals.
  return [
    ...POLICIES.map(({ namespace, readActions }) => ({
      pattern: `^orvik-agent\\s+${namespace}\\s+(${readActions.join('|')})\\b`,
      comment: `orvik-agent ${namespace} read-only operations`,
    })),
    { pattern: '^orvik-agent\\s*$', comment: 'orvik-agent bare invocation (prints help)' },
    { pattern: `^orvik-agent\\s+(${namespaces})\\s*$`, comment: 'orvik-agent entity help' },
    { pattern: `^orvik-agent\\s+(${namespaces})\\s+--help\\b`, comment: 'orvik-agent entity help flags' },
    { pattern: '^orvik-agent\\s+--(help|version|discover)\\b', comment: 'orvik-agent global flags' },
  ];
}

/**
 * The callback picks which list of a policy to flatten, so the workspace and guard entries are
 * built alike and both keep the order of `POLICIES`.
 */
function scopeEntries(scopesOf: (policy: CliDomainPolicy) => readonly string[] | undefined): readonly CliScopeEntry[] {
  // A policy without the chosen list contributes an empty array, which `flatMap` drops.
  return POLICIES.flatMap((policy) =>
    (scopesOf(policy) ?? []).map((scope) => ({ namespace: policy.namespace, scope })),
  );
}

/**
 * A scope that several domains share appears once, at its first position, because a Set keeps
 * insertion order. The namespaces are lost here.
 */
function distinctScopes(entries: readonly CliScopeEntry[]): readonly string[] {
  return [...new Set(entries.map((entry) => entry.scope))];
}
