/*
 * Runs tool calls through the ordinary checks and then through guarded mode, with a judge whose
 * answer each test picks. Calls handed to the judge are recorded in judged, which run empties
 * first, so a test can tell a judged call from one that passed straight through. The project
 * folder sits inside the workspace root, so a path can be in the workspace and still outside the
 * project. The Bash parser and the default permissions have to be set up before the first check.
 */
import { mkdirSync, mkdtempSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { createAbsentPorts } from '../../ports/ports.ts';
import { initBashParser } from '../bash-validator/parser.ts';
import { setGuardedModeActiveResolver, setPermissionMode } from '../mode-manager.ts';
import { installDefaultPermissions } from '../permissions-config.ts';
import { applyGuardedModeCheck } from './guarded-mode.ts';
import { PermissionManager } from './permission-manager.ts';
import { runPreToolUseChecks } from './pre-tool-use.ts';
import type { GuardedModeCall, GuardedModeCheck, PreToolUseInput, ToolInput } from './pre-tool-use-types.ts';

const sessionId = 'guarded-test';
const root = mkdtempSync(join(tmpdir(), 'guarded-'));
const project = join(root, 'project');
mkdirSync(project);
// A link inside the project that leads to its parent, so project/up/a.txt looks contained but
// really lies in root.
symlinkSync(root, join(project, 'up'));

beforeAll(async () => {
  await initBashParser();
  installDefaultPermissions();
  setGuardedModeActiveResolver(() => true);
});
// One test switches the session to 'safe' midway; setting the mode before each test keeps the
// cases independent.
beforeEach(() => void setPermissionMode(sessionId, 'guarded'));

const judged: GuardedModeCall[] = [];
const judge = (answer: () => { risks: string[] } | undefined): GuardedModeCheck => ({
  isActive: () => true,
  check: async (call) => {
    judged.push(call);
    return answer();
  },
});

function run(
  toolName: string,
  input: ToolInput,
  check: GuardedModeCheck,
  signal?: AbortSignal,
  workingDirectory: string | undefined = project,
) {
  // Empties the array in place, since the judges push to this same array.
  judged.length = 0;
  const call: PreToolUseInput = {
    toolName,
    input,
    sessionId,
    permissionMode: 'guarded',
    workspaceRootPath: root,
    workspaceId: 'w',
    workingDirectory,
    activeSourceSlugs: ['tracker'],
    allSourceSlugs: ['tracker'],
    hasSourceActivation: false,
    permissionManager: new PermissionManager({ workspaceId: 'w', sessionId }),
    ports: createAbsentPorts(),
  };
  // Guarded mode gets the call along with its result, because it may have to run the normal checks
  // again.
  return applyGuardedModeCheck(runPreToolUseChecks(call), call, check, { signal });
}

const remove = { command: 'rm -rf build' };

// The risk 'invented' has no label and is dropped, which leaves two reasons in the second case. A
// missing verdict counts as unchecked.
test.each([
  [{ risks: ['irreversible'] }, 'Guarded mode (hard to undo) · Execute: rm -rf build'],
  [
    { risks: ['irreversible', 'invented', 'external'] },
    'Guarded mode (hard to undo, reaches other people or services) · Execute: rm -rf build',
  ],
  [undefined, 'Guarded mode (could not be checked) · Execute: rm -rf build'],
])('a verdict of %j asks the user', async (verdict, description) => {
  expect(
    await run(
      'Bash',
      remove,
      judge(() => verdict),
    ),
  ).toMatchObject({ type: 'prompt', promptType: 'bash', description });
});

test('a failing judge asks the user, a calm one lets the call run', async () => {
  // The throw rejects the promise of check; the call must then end in a question, not in an error.
  const failing = judge(() => {
    throw new Error('down');
  });
  expect(await run('Bash', remove, failing)).toMatchObject({ description: expect.stringContaining('could not be') });
  expect(
    await run(
      'Bash',
      remove,
      judge(() => ({ risks: [] })),
    ),
  ).toEqual({ type: 'allow' });
});

// 'runs' means neither asked nor judged, 'judged' that the judge was consulted and saw no risk.
// 'outside' and 'rules' are reasons for a question that are settled without the judge.
test.each<[string, ToolInput, string]>([
  ['Bash', { command: 'git status' }, 'runs'],
  ['Read', { file_path: '/x' }, 'runs'],
  ['Write', { file_path: join(project, 'a.txt') }, 'runs'],
  ['Write', { file_path: join(project, 'up/a.txt') }, 'outside'],
  ['Write', { file_path: ' ~/a.txt' }, 'outside'],
  ['NotebookEdit', { file_path: join(project, 'a'), notebook_path: join(root, 'b') }, 'outside'],
  ['Write', { file_path: join(root, 'permissions.json'), content: '{}' }, 'rules'],
  ['Bash', { command: 'echo {} > ../permissions.json' }, 'rules'],
  ['mcp__session__set_session_labels', {}, 'runs'],
  ['mcp__tracker__list_items', {}, 'runs'],
  ['mcp__tracker__create_item', {}, 'judged'],
  ['api_x', { method: 'POST', path: '/a' }, 'judged'],
  ['Monitor', { command: 'touch x' }, 'judged'],
  ['CronCreate', {}, 'judged'],
])('%s %j: %s', async (toolName, input, outcome) => {
  const result = await run(
    toolName,
    input,
    judge(() => ({ risks: [] })),
  );
  // Takes the text in the first parentheses: "Guarded mode (changes permission rules) · ..." gives
  // "changes permission rules", which labels then shortens to 'rules'.
  const reason = result.type === 'prompt' ? /\((.*?)\)/.exec(result.description)?.[1] : undefined;
  const labels: Record<string, string> = {
    'reaches outside the project': 'outside',
    'changes permission rules': 'rules',
  };
  // A reason in the prompt comes first; without one, the number of recorded calls decides. A
  // reason that labels doesn't know gives undefined and fails the case.
  expect(reason ? labels[reason] : judged.length > 0 ? 'judged' : 'runs').toBe(outcome);
});

test('work in the workspace itself does not cover what the workspace starts', async () => {
  const calm = judge(() => ({ risks: [] }));
  const write = async (name: string) =>
    (await run('Write', { file_path: join(root, name) }, calm, undefined, root)).type;
  // Both files lie inside the working directory here, yet the second one asks: being inside is not
  // enough for a startup file.
  expect([await write('notes.md'), await write('automations.json')]).toEqual(['allow', 'prompt']);
});

test('the call is judged anew when the mode changes meanwhile, and stops with the turn', async () => {
  // The mode changes while the verdict is pending, so the calm verdict is dropped and the normal
  // checks decide again under 'safe'.
  const switching = judge(() => {
    setPermissionMode(sessionId, 'safe');
    return { risks: [] };
  });
  expect(await run('Bash', remove, switching)).toMatchObject({
    type: 'block',
    reason: expect.stringContaining('not in the read-only allowlist'),
  });
  // Undoes the switch above, as beforeEach runs only once per test; in 'safe' the judge would not
  // be reached.
  setPermissionMode(sessionId, 'guarded');
  const turn = new AbortController();
  const stopping = judge(() => {
    turn.abort();
    return { risks: [] };
  });
  expect(await run('Bash', remove, stopping, turn.signal)).toEqual({ type: 'block', reason: 'The turn was stopped.' });
});
