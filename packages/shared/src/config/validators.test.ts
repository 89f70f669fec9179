/*
 * Runs the validators on small inputs and compares the issues they return with expected texts.
 * Most tests are tables: a builder makes a nearly complete object, a row changes part of it, and
 * `issuesOf` flattens the result to strings with errors before warnings. Validators that read
 * files get them written first, under `CONFIG_DIR` or in a temporary workspace. What is written
 * stays for later tests, so order matters: the workspace test starts with an empty folder, and the
 * last test deletes the `config.json` that the first table wrote.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { CONFIG_DIR } from './paths.ts';
import type { ValidationResult } from './validation-types.ts';
import * as validators from './validators.ts';

const workspace = mkdtempSync(join(tmpdir(), 'orvik-validators-'));
afterAll(() => rmSync(workspace, { recursive: true }));

/**
 * Strings are written as they stand, so that broken JSON or a byte order mark reaches the
 * validator; anything else is serialised first.
 */
const put = (path: string, content: unknown) => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content));
};

/** Issues as "path: message", warnings in brackets. */
const issuesOf = ({ errors, warnings }: ValidationResult) => [
  ...errors.map(({ path, message }) => `${path}: ${message}`),
  ...warnings.map(({ path, message }) => `[${path}: ${message}]`),
];

/**
 * The default provider goes with `api_key`. Passing "openai" gives the pair that the last config
 * row expects a warning for.
 */
const connection = (slug: string, providerType = 'anthropic') => ({
  slug,
  name: slug,
  providerType,
  authType: 'api_key',
  createdAt: 1,
});
/**
 * `fields` comes last, so a row can replace the empty list and the null ids.
 */
const config = (fields: object) => ({ workspaces: [], activeWorkspaceId: null, activeSessionId: null, ...fields });
const entry = { id: 'a', name: 'A', createdAt: 1 };

// In the first row an active workspace that is not in the empty list, a default connection without
// any connections, the old level name and an unknown key all pass. A null `activeSessionId` is
// accepted, but leaving it out is an error. Of three connections with the slug "a" the first
// counts as the original, so only indexes 1 and 2 are duplicates.
test.each([
  [config({ activeWorkspaceId: 'x', defaultLlmConnection: 'gone', defaultThinkingLevel: 'think', more: 1 }), []],
  [
    config({ activeWorkspaceId: 'x', workspaces: [entry] }),
    ["activeWorkspaceId: Active workspace ID 'x' does not exist in workspaces array"],
  ],
  [{ workspaces: [], activeWorkspaceId: null }, [expect.stringMatching(/^activeSessionId: /)]],
  [config({ workspaces: [{ ...entry, createdAt: 0 }] }), [expect.stringMatching(/^workspaces\.0\.createdAt: /)]],
  [config({ defaultThinkingLevel: 'extreme' }), [expect.stringMatching(/^defaultThinkingLevel: /)]],
  [
    config({
      llmConnections: [connection('a'), connection('a', 'openai'), connection('a')],
      defaultLlmConnection: 'gone',
    }),
    [
      "llmConnections[1].slug: Duplicate connection slug 'a'",
      "llmConnections[2].slug: Duplicate connection slug 'a'",
      "[llmConnections[1]: Invalid provider/auth combination: providerType='openai' with authType='api_key']",
      "[defaultLlmConnection: Default LLM connection 'gone' does not exist in llmConnections array]",
    ],
  ],
])('config.json %#', (content, issues) => {
  // Every row overwrites the same file, so nothing of the row before is left when the validator
  // reads it.
  put(join(CONFIG_DIR, 'config.json'), content);
  expect(issuesOf(validators.validateConfig())).toEqual(issues);
});

// `JSON.parse` rejects a leading U+FEFF, so the first row holds only if the mark is removed before
// parsing. A missing name or timezone is a warning, while an unknown language is an error. The
// parser's own wording differs between engines, so just one character of it is required.
test.each([
  ['\uFEFF{}', ['[name: User name is not set]', '[timezone: Timezone is not set]']],
  ['{"name":"A","timezone":"GMT","uiLanguage":"fr"}', [expect.stringMatching(/^uiLanguage: /)]],
  ['{', [expect.stringMatching(/^: Invalid JSON: ./)]],
])('preferences.json %#', (content, issues) => {
  put(join(CONFIG_DIR, 'preferences.json'), content);
  expect(issuesOf(validators.validatePreferences())).toEqual(issues);
});

const status = (id: string, category: string, isFixed = true) => ({
  id,
  label: id,
  category,
  isFixed,
  isDefault: true,
  order: 0,
});
const statuses = (...list: object[]) => ({ version: 1, statuses: list, defaultStatusId: 'todo' });
const [todo, done, cancelled] = [status('todo', 'open'), status('done', 'closed'), status('cancelled', 'closed')];

test.each([
  [statuses(todo, done, cancelled), []],
  [
    statuses(),
    [
      "statuses: Required fixed status 'todo' is missing",
      "statuses: Required fixed status 'done' is missing",
      "statuses: Required fixed status 'cancelled' is missing",
      "defaultStatusId: Default status 'todo' does not exist in statuses array",
      'statuses: No status with category "open" - sessions will not appear in inbox',
      '[statuses: No status with category "closed" - sessions cannot be archived]',
    ],
  ],
  [
    statuses(status('todo', 'open', false), status('todo', 'open', false), done, cancelled),
    [
      "statuses[id=todo]: Duplicate status ID 'todo'",
      "[statuses[id=todo].isFixed: Status 'todo' should have isFixed: true]",
      "[statuses[id=todo].isFixed: Status 'todo' should have isFixed: true]",
    ],
  ],
  [statuses(status('In-Progress', 'open')), ['statuses.0.id: Status ID must be lowercase alphanumeric with hyphens']],
])('statuses %#', (content, issues) => {
  expect(issuesOf(validators.validateStatusesContent(JSON.stringify(content)))).toEqual(issues);
});

const label = (id: string, fields: object = {}) => ({ id, name: id, ...fields });
/**
 * Nests one label per level: `chain(3)` is l3 with l2 in it and l1 in that. The ids differ, so a
 * deep chain cannot fail for duplicates as well.
 */
const chain = (depth: number): object => label(`l${depth}`, depth > 1 ? { children: [chain(depth - 1)] } : {});
const rule = (...autoRules: object[]) => label('a', { autoRules });

// Five levels pass. With six, the path names the `children` list of the fifth label, the one that
// holds the label too many. Ids are compared across branches, so an "a" below "b" clashes with the
// "a" at the top. In the last row the threshold 1.5 is reported twice, as out of range and as not
// belonging to a regex rule.
test.each([
  [[chain(5)], []],
  [
    [chain(6)],
    [
      'labels[0].children[0].children[0].children[0].children[0].children: Label tree exceeds maximum depth of 5 levels',
    ],
  ],
  [
    [label('a'), label('b', { children: [label('a')] })],
    ["labels[1].children[0].id: Duplicate label ID 'a' — IDs must be globally unique across the tree"],
  ],
  [[label('bug-')], [expect.stringMatching(/^labels\.0\.id: Label ID must be a simple slug/)]],
  [[rule({ pattern: '(' })], [expect.stringMatching(/^labels\[0\]\.autoRules\[0\]\.pattern: Invalid regex pattern: /)]],
  [[rule({ semantic: '   ' })], [expect.stringMatching(/^labels\[0\]\.autoRules\[0\]\.semantic: Semantic rule needs/)]],
  [
    [rule({ pattern: 'a', threshold: 1.5, value: 'x' }, { semantic: 'Is it?', flags: 'g' }, {})],
    [
      'labels.0.autoRules.0.threshold: threshold must be at most 1',
      'labels.0.autoRules.0.threshold: Regex rules have no threshold',
      'labels.0.autoRules.0.value: Regex rules use "valueTemplate", not "value"',
      'labels.0.autoRules.1.flags: Semantic rules have no regex flags',
      expect.stringMatching(/^labels\.0\.autoRules\.2\.pattern: Auto-label rule needs a "pattern"/),
    ],
  ],
])('labels %#', (labels, issues) => {
  expect(issuesOf(validators.validateLabelsContent(JSON.stringify({ version: 1, labels })))).toEqual(issues);
});

/**
 * The type is "mcp" but there is no `mcp` block, so the bare object fails at the root; a row has
 * to bring the block itself.
 */
const source = (fields: object) => ({
  id: 's',
  name: 'S',
  slug: 's',
  enabled: true,
  provider: 'p',
  type: 'mcp',
  ...fields,
});
const mcpIssue = 'mcp: MCP config requires either (url + authType) for HTTP/SSE or (command) for stdio transport';

// A URL without `authType` is not enough for an MCP source. "Session" breaks two rules and both
// are reported: it has a capital letter, and it counts as reserved even in that spelling.
test.each([
  [source({ mcp: { transport: 'stdio', command: 'x' }, icon: 'more' }), []],
  [source({ mcp: { url: 'https://x' } }), [mcpIssue]],
  [source({}), ['root: Config must include type-specific configuration (mcp, api, or local)']],
  [
    source({ type: 'local', local: { path: '/x' }, slug: 'Session' }),
    ['slug: Slug must be lowercase alphanumeric with hyphens', 'slug: Slug is reserved by the application'],
  ],
  [
    source({ type: 'api', api: { baseUrl: 'not a url', authType: 'none' } }),
    [expect.stringMatching(/^api\.baseUrl: /)],
  ],
])('source %#', (content, issues) => {
  expect(issuesOf(validators.validateSourceConfig(content))).toEqual(issues);
});

const meta = '---\nname: A\ndescription: B\n---\n';

// Frontmatter counts only at the very start, so text before it makes both fields missing. Broken
// YAML is reported alone, even with a folder name that is itself invalid. The `---js` block must
// not be evaluated: `process.exit()` would end the test run, whereas the expected result is two
// missing fields.
test.each([
  ['a', `${meta}Do it.`, []],
  ['a', `${meta}\n `, ['content: Skill content is empty (nothing after frontmatter)']],
  ['a', `Do it.\n\n${meta}`, [expect.stringMatching(/^name: /), expect.stringMatching(/^description: /)]],
  [
    'a',
    '---\nname: ""\ndescription: B\n---\nDo it.',
    ["name: Add a 'name' field with a human-readable title (e.g., 'Git Commit Helper')"],
  ],
  ['My Skill!', '---\n{ [\n---\nDo it.', [expect.stringMatching(/^frontmatter: Invalid YAML frontmatter: ./)]],
  [
    'a',
    '---js\n{ name: process.exit() }\n---\nDo it.',
    [expect.stringMatching(/^name: /), expect.stringMatching(/^description: /)],
  ],
])('skill %#', (slug, text, issues) => {
  expect(issuesOf(validators.validateSkillContent(text, slug))).toEqual(issues);
});

// "My Skill!" is lowercased, its space becomes a hyphen and the exclamation mark goes. "___"
// leaves nothing to build a name from, so a fixed example is suggested.
test.each([
  ['My Skill!', 'my-skill'],
  ['___', 'valid-slug-name'],
])('the folder %s gets a better name', (slug, suggestion) => {
  const { errors } = validators.validateSkillContent(`${meta}Do it.`, slug);
  expect(errors.map((issue) => issue.suggestion)).toEqual([`Rename folder to '${suggestion}'`]);
});

const notAColor = (color: string) =>
  `"${color}" is not a supported CSS color; the default theme's color is used instead`;

// Each row brings its validator, because an override and a preset have different rules. For a
// preset `paper` alone is not colour enough. A colour that does not parse is only a warning, as a
// default takes its place. The long accent starts like one colour function and ends like another,
// so it would slip through a check that looked just at both ends.
test.each([
  [validators.validateThemeOverrideContent, {}, ['root: Theme override must include at least one supported field']],
  [
    validators.validateThemeOverrideContent,
    { mode: 'scenic' },
    ['backgroundImage: backgroundImage is required when mode is scenic'],
  ],
  [validators.validateThemeOverrideContent, { accent: 'red', extra: 1 }, [expect.stringMatching(/^root: .*extra/)]],
  [
    validators.validateThemeContent,
    { name: 'A', paper: 'red' },
    [expect.stringMatching(/^root: Theme must have at least one color property/)],
  ],
  [
    validators.validateThemeContent,
    {
      name: 'A',
      accent: 'oklch(0.5 0.1 20) } * { display: none } a { color: rgb(1 2 3)',
      dark: { info: 'x', other: 1 },
    },
    [
      `[accent: ${notAColor('oklch(0.5 0.1 20) } * { display: none } a { color: rgb(1 2 3)')}]`,
      `[dark.info: ${notAColor('x')}]`,
    ],
  ],
])('theme %#', (validate, content, issues) => {
  expect(issuesOf(validate(JSON.stringify(content)))).toEqual(issues);
});

test('tool icons', () => {
  const tool = (id: string, icon: string, ...commands: string[]) => ({ id, displayName: id, icon, commands });
  const file = join(CONFIG_DIR, 'tool-icons/tool-icons.json');
  // An empty file will do, and the capital extension is accepted without a warning.
  put(join(dirname(file), 'git.PNG'), '');
  // "git" is listed twice by the first tool, which therefore clashes with itself, and once more by
  // the second. The icon "b" gets two warnings, for its empty extension and for the missing file.
  put(file, {
    version: 1,
    tools: [tool('git', 'git.PNG', 'git', 'git'), tool('b', 'b', 'git'), tool('b', 'git.PNG', 'x')],
  });
  expect(issuesOf(validators.validateToolIcons())).toEqual([
    "tools[id=b]: Duplicate tool ID 'b'",
    "[tools[id=git].commands: Command 'git' is also mapped by tool 'git']",
    "[tools[id=b].commands: Command 'git' is also mapped by tool 'git']",
    "[tools[id=b].icon: Icon 'b' has unrecognized extension '']",
    "[tools[id=b].icon: Icon file 'b' not found in tool-icons directory]",
  ]);
  // The document breaks the expected shape, with a null among the tools, yet the icon check still
  // has to run. Warnings come last in `issuesOf`, so the slice picks that one and leaves the
  // errors before it uncompared.
  put(file, { tools: [{ id: 'c', icon: 'c.png' }, null] });
  expect(issuesOf(validators.validateToolIcons()).slice(-1)).toEqual([
    "[tools[id=c].icon: Icon file 'c.png' not found in tool-icons directory]",
  ]);
});

test('a whole workspace', () => {
  // The workspace is still empty, so each of these missing folders and files must come back as a
  // warning. Earlier warnings are cut off by the slice.
  const before = validators.validateAll(workspace, workspace).warnings.map((issue) => issue.file);
  expect(before.slice(-7)).toEqual([
    'sources/',
    'skills/',
    'statuses/config.json',
    'labels/config.json',
    'automations.json',
    'permissions/default.json',
    'permissions.json',
  ]);
  put(join(workspace, 'sources/github/config.json'), source({ mcp: { transport: 'stdio', command: 'x' } }));
  put(join(workspace, 'sources/github/permissions.json'), { allowedBashPatterns: ['('] });
  // The stray file creates a source folder that has no `config.json`.
  put(join(workspace, 'sources/empty/x'), '');
  put(join(workspace, 'sources/broken/config.json'), '{');
  put(join(workspace, 'skills/my-skill/SKILL.md'), `${meta}Do it.`);
  const { errors, warnings } = validators.validateAllSources(workspace);
  // Sorting makes the result independent of the order in which folders are read. The bad pattern
  // in `permissions.json` is absent here; `validateAllPermissions` reports it below.
  expect([...errors, ...warnings].map(({ file, message }) => `${file}: ${message}`).sort()).toEqual([
    expect.stringMatching(/^sources\/broken\/config.json: Invalid JSON: /),
    'sources/empty/config.json: config.json not found',
    'sources/github/guide.md: guide.md not found (recommended for usage guidelines)',
  ]);
  // Only the listed fields are compared, but the array length must match, so this is the one
  // warning. The search words are the folder name with its hyphen turned into a space.
  expect(validators.validateAllSkills(workspace).warnings).toMatchObject([
    { file: 'skills/my-skill/', suggestion: expect.stringMatching(/^Search for 'my skill icon' on /) },
  ]);
  expect(validators.validateAllPermissions(workspace).errors).toMatchObject([
    {
      file: 'sources/github/permissions.json',
      path: 'allowedBashPatterns[0]',
      message: 'allowedBashPatterns[0]: Invalid regex pattern: (',
    },
  ]);
  expect(issuesOf(validators.validateSource(workspace, '../github'))).toEqual([
    ": Source folder '../github' does not exist",
  ]);
});

// Backslashes come out as forward slashes in `displayFile`, and a trailing slash on the root makes
// no difference. The file name must match in case, and files deeper inside a source folder are not
// recognised. `/ws2` begins with the text `/ws` without lying in that folder, so comparing bare
// prefixes would fail the last row.
test.each([
  [
    'C:\\ws\\sources\\github\\config.json',
    'C:\\ws',
    { type: 'source', slug: 'github', displayFile: 'sources/github/config.json' },
  ],
  [
    '/ws/sources/a/permissions.json',
    '/ws/',
    { type: 'permissions', slug: 'a', displayFile: 'sources/a/permissions.json' },
  ],
  ['/ws/permissions.json', '/ws', { type: 'permissions', displayFile: 'permissions.json' }],
  ['/ws/skills/a/SKILL.md', '/ws', { type: 'skill', slug: 'a', displayFile: 'skills/a/SKILL.md' }],
  ['/ws/skills/a/skill.md', '/ws', undefined],
  ['/ws/sources/a/sub/config.json', '/ws', undefined],
  ['/ws2/permissions.json', '/ws', undefined],
])('%s is recognised by its path', (path, root, detection) => {
  // `toEqual` ignores undefined properties, so a detection without a slug may leave the key out or
  // set it to undefined.
  expect(validators.detectConfigFileType(path, root)).toEqual(detection);
});

test('of the configuration folder only the tool icons are recognised', () => {
  const icons = validators.detectAppConfigFileType(join(CONFIG_DIR, 'tool-icons/tool-icons.json'));
  expect(icons).toEqual({ type: 'tool-icons', displayFile: 'tool-icons/tool-icons.json' });
  expect(validators.detectAppConfigFileType(join(CONFIG_DIR, 'config.json'))).toBeUndefined();
});

test('a report reads like this', () => {
  // `rmSync` throws on a missing file without `force`, so this test relies on the config table
  // having run before it.
  rmSync(join(CONFIG_DIR, 'config.json'));
  // The issue concerns the file as a whole, so its path is empty and prints as two backticks with
  // nothing between them. The suggestion follows on an indented line of its own.
  expect(validators.formatValidationResult(validators.validateConfig())).toBe(
    'Configuration has errors:\n\n**Errors:**\n- `config.json` at ``: Config file does not exist\n  → Run setup to create initial configuration\n',
  );
  expect(validators.formatValidationResult({ valid: true, errors: [], warnings: [] })).toBe(
    'All configuration files are valid.',
  );
});
