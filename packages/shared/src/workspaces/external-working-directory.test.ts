/*
 * Exercises the working-directory checks on real temporary folders: a development root with two
 * workspaces, and a project in a second tree beside it. The hooks rebuild the folders and switch
 * safe-dev on before each test, then delete the development root. The authorization record lies in
 * the workspace, so it goes too and each test starts without one.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  AUTHORIZATION_FILE,
  assertQuenlowWorkingDirectoryAllowed,
  assertQuenlowWorkingDirectoryConfigured,
  authorizeQuenlowExternalWorkingDirectory,
  findWorkspaceByQuenlowExternalWorkingDirectory,
  resolveQuenlowSpawnWorkingDirectory,
} from './external-working-directory.ts';

/**
 * Links in the temp path are resolved first, because the checks return canonical paths and the
 * tests compare them as exact strings.
 */
const devRoot = mkdtempSync(join(realpathSync(tmpdir()), 'dev-'));
const outside = mkdtempSync(join(realpathSync(tmpdir()), 'code-'));
const workspace = join(devRoot, 'workspaces/a');
const other = join(devRoot, 'workspaces/b');
const project = join(outside, 'project');

beforeEach(() => {
  for (const folder of [join(workspace, 'work'), other, join(project, 'src')]) mkdirSync(folder, { recursive: true });
  vi.stubEnv('QUENLOW_SAFE_DEV', '1');
  vi.stubEnv('QUENLOW_DEV_ROOT', devRoot);
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(devRoot, { recursive: true });
});

const use = (path: string) => assertQuenlowWorkingDirectoryAllowed(workspace, path);

test('agents work in their workspace or in the one folder that the user chose', () => {
  expect(use(join(workspace, 'work'))).toBe(join(workspace, 'work'));
  expect(() => use(other)).toThrow('another managed area');
  expect(() => use(project)).toThrow('no explicit external working-directory authorization');

  expect(authorizeQuenlowExternalWorkingDirectory(workspace, project)).toBe(project);
  expect(use(join(project, 'src'))).toBe(join(project, 'src'));
  // Authorization reaches downward only: `outside` is the parent of the authorized `project`, so
  // it stays refused.
  expect(() => use(outside)).toThrow('refuses unauthorized working directory');
  expect(() => use(other)).toThrow('another managed area');
  expect(
    findWorkspaceByQuenlowExternalWorkingDirectory([{ rootPath: other }, { rootPath: workspace }], project),
  ).toEqual({
    rootPath: workspace,
  });

  // The link's own path lies outside the development root, but its target is workspace b. Both
  // calls resolve it before judging where it lies.
  const link = join(outside, 'link');
  symlinkSync(other, link);
  expect(() => authorizeQuenlowExternalWorkingDirectory(workspace, link)).toThrow('managed data cannot be selected');
  expect(() => use(link)).toThrow('another managed area');
  rmSync(link);
});

test('a stored folder may be gone, a used one may not', () => {
  authorizeQuenlowExternalWorkingDirectory(workspace, project);
  rmSync(project, { recursive: true });
  expect(() => assertQuenlowWorkingDirectoryConfigured(workspace, join(project, 'src'))).not.toThrow();
  expect(() => assertQuenlowWorkingDirectoryConfigured(workspace, outside)).toThrow('unconfigured external');
  expect(() => assertQuenlowWorkingDirectoryConfigured(workspace, other)).toThrow('another managed area');
  // Fails on the existence check, before the authorization is even read.
  expect(() => use(join(project, 'src'))).toThrow('Working directory not found');
});

test('an authorization of another version does not count', () => {
  authorizeQuenlowExternalWorkingDirectory(workspace, project);
  const file = join(workspace, AUTHORIZATION_FILE);
  // Depends on the record being written with a space after the colon; otherwise nothing is
  // replaced and the still valid authorization lets `use` succeed.
  writeFileSync(file, readFileSync(file, 'utf8').replace('"version": 1', '"version": 2'));
  expect(() => use(project)).toThrow('no explicit external');
});

test('a spawned session stays below its parent', () => {
  const spawn = (parent?: string, requested?: string) =>
    resolveQuenlowSpawnWorkingDirectory(workspace, parent, requested);
  const work = join(workspace, 'work');
  expect([spawn(), spawn(workspace), spawn(workspace, work)]).toEqual(['none', workspace, work]);
  expect(() => spawn(undefined, work)).toThrow('its parent has no working directory');
  // Both folders are allowed for the workspace, yet the requested one lies above the parent.
  expect(() => spawn(work, workspace)).toThrow('outside its parent');
  vi.stubEnv('QUENLOW_SAFE_DEV', '');
  // With safe-dev off, a request wins over the parent unchecked, and even a relative path comes
  // back as given.
  expect([spawn(), spawn(work), spawn(work, outside), use('relative')]).toEqual([undefined, work, outside, 'relative']);
});
