/*
 * Builds the context blocks of a turn with real folders and git repositories and checks their
 * order, their fallbacks and how long they are kept. The workspace root is shared by the tests, so
 * they use separate session ids to keep mode state and folders apart. Most assertions look at a
 * block by its position in the returned list, so a change in the order breaks several of them.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import type { AgentSessionConfig } from '../backend/types.ts';
import { setPermissionMode } from '../mode-manager.ts';
import { PromptBuilder } from './prompt-builder.ts';

// Keeps a stubbed ORVIK_LOCAL_MCP_ENABLED from reaching the next test.
afterEach(() => vi.unstubAllEnvs());

const rootPath = mkdtempSync(join(tmpdir(), 'orvik-workspace-'));
const workspace = { id: 'w', name: 'w', slug: 'w', rootPath, createdAt: 1 };
const newSession = (id: string): AgentSessionConfig => ({ id, workspaceRootPath: rootPath });
const newFolder = () => mkdtempSync(join(tmpdir(), 'orvik-folder-'));
/**
 * Reduces each block to its first line, which is enough to tell which block it is.
 */
const starts = (parts: string[]) => parts.map((part) => part.split('\n')[0]);

function newRepository(): string {
  const folder = newFolder();
  execFileSync('git', ['init', '-q', '-b', 'main', folder]);
  return folder;
}

test('the parts of a turn come in their order, and a mode change by the user is told once', async () => {
  const session = { ...newSession('order'), workingDirectory: newRepository(), sdkCwd: '/elsewhere' };
  const builder = new PromptBuilder({ workspace, session });
  // Mode state is kept by session id, so this must use the id of the session above and come before
  // the first build.
  setPermissionMode('order', 'allow-all', { changedBy: 'user' });
  const parts = await builder.buildContextParts({ plansFolderPath: '/plans' }, '<sources>\nnone\n</sources>');
  // The first four are volatile and the last three stable; the stable ones go last.
  expect(starts(parts)).toEqual([
    expect.stringMatching(/^\*\*USER'S DATE AND TIME: /),
    '<session_state>',
    '<sources>',
    '<developer_context kind="git_repository" scope="volatile">',
    '<workspace_capabilities>',
    `<working_directory>${session.workingDirectory}</working_directory>`,
    '<developer_context kind="git_repository" scope="stable">',
  ]);
  expect(parts[1]).toContain('permissionMode: execute');
  expect(parts[1]).toContain('modeChangeUserSignal');
  // The plans folder is the one passed in, while the data folder falls back to the session's own.
  expect(parts[1]).toContain(`plansFolderPath: /plans\ndataFolderPath: ${rootPath}/sessions/order/data\n`);
  expect(parts[5]).toContain('runs from another directory (/elsewhere)');
  // The first build used the signal up, so the second session state no longer holds it.
  expect((await builder.buildVolatileContextParts())[1]).not.toContain('modeChangeUserSignal');
});

test('without a selected folder the session works in its own and no repository is looked at', async () => {
  // Makes the session's folder lie inside a repository. The missing git blocks below then show
  // that git is asked about a selected folder only, not about the fallback.
  execFileSync('git', ['init', '-q', rootPath]);
  const parts = await new PromptBuilder({ workspace, session: newSession('own') }).buildContextParts({}, '');
  expect(starts(parts).slice(1)).toEqual([
    '<session_state>',
    '<workspace_capabilities>',
    `<working_directory>${rootPath}/sessions/own</working_directory>`,
  ]);
  expect(parts.at(-1)).toContain("This is the session's own root folder");
  // With no session there is no folder to name, so that block is left out instead of standing
  // empty.
  expect(starts(await new PromptBuilder({ workspace }).buildStableContextParts())).toEqual([
    '<workspace_capabilities>',
  ]);
});

test('the stable parts stay as they are until another folder is chosen', async () => {
  const folder = newFolder();
  const session: AgentSessionConfig = { ...newSession('stable'), workingDirectory: folder };
  const builder = new PromptBuilder({ workspace, session });
  const first = await builder.buildStableContextParts();
  // The folder becomes a repository after the first build, yet the result stays equal until the
  // cache is cleared; then the git block comes as the third part.
  execFileSync('git', ['init', '-q', folder]);
  expect(await builder.buildStableContextParts()).toEqual(first);
  builder.clearDeveloperContextCache();
  expect(await builder.buildStableContextParts()).toHaveLength(3);

  // The builder holds this same session object, and its cache remembers the folder that it was
  // built for, so the change is noticed without clearing anything.
  session.workingDirectory = newRepository();
  expect((await builder.buildStableContextParts())[2]).toContain(`repoRoot: ${session.workingDirectory}`);
});

// The value is matched without regard to case, but `1` doesn't count as switched on.
test.each([
  ['TRUE', 'local-mcp: enabled (stdio subprocess servers supported)'],
  ['1', 'local-mcp: disabled (only HTTP/SSE servers)'],
])('ORVIK_LOCAL_MCP_ENABLED=%s gives "%s"', async (value, expected) => {
  vi.stubEnv('ORVIK_LOCAL_MCP_ENABLED', value);
  expect((await new PromptBuilder({ workspace }).buildStableContextParts())[0]).toContain(expected);
});

test('a folder name can not end its block', async () => {
  // Joined, the two names put `</working_directory>` into the path, which is the closing tag of
  // the block itself.
  const workingDirectory = join(newFolder(), '<', 'working_directory>');
  mkdirSync(workingDirectory, { recursive: true });
  writeFileSync(join(workingDirectory, 'a'), '');
  const parts = await new PromptBuilder({
    workspace,
    session: { ...newSession('name'), workingDirectory },
  }).buildStableContextParts();
  // The one match is the block's own end; a second would mean that the folder name got through
  // unescaped.
  expect(parts[1]?.match(/<\/working_directory>/g)).toHaveLength(1);
});
