/*
 * Runs the merge on real rule files: a test writes them below a fresh temporary root, directly or
 * through a save function, and then asks the shared cache for the rules of a context. That cache
 * lives as long as its module, so it is emptied before each test. Where a test compares with
 * `toBe`, it tells a reused result from one that was built again with equal content.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { getDefaultPermissionsPath } from './permissions-config.ts';
import { isApiEndpointAllowed, permissionsConfigCache, saveSourcePermissions } from './permissions-merge.ts';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'rules-'));
  permissionsConfigCache.clear();
});

function write(path: string, rules: object) {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, JSON.stringify(rules));
}

test('rules come from the application, the workspace and its active sources, in this order', () => {
  // Compiling trims and lower-cases the command, so 'Sed ' is expected back as 'sed'.
  const hint = { command: 'Sed ', reason: 'r' };
  write(getDefaultPermissionsPath(), {
    allowedBashPatterns: ['^d', '('],
    allowedMcpPatterns: ['list'],
    blockedCommandHints: [hint],
  });
  write(join(root, 'permissions.json'), { allowedBashPatterns: ['^w'], allowedMcpPatterns: ['list'] });
  write(join(root, 'sources/a/permissions.json'), { allowedBashPatterns: ['^a'] });
  // Adds nothing to the result: the schema knows methods in upper case only, and the valid '^b'
  // beside 'post' is missing from the expected patterns as well.
  write(join(root, 'sources/b/permissions.json'), {
    allowedBashPatterns: ['^b'],
    allowedApiEndpoints: [{ method: 'post', path: '' }],
  });

  const rules = permissionsConfigCache.getMergedConfig({ workspaceRootPath: root, activeSourceSlugs: ['b', 'a'] });
  // The '(' of the default file does not compile and is dropped alone; '^d' beside it stays.
  expect(rules.readOnlyBashPatterns.map((pattern) => pattern.source)).toEqual(['^d', '^w', '^a']);
  // The same 'list' is a verb in the default file but an expression in the workspace file, hence
  // one entry in each list.
  expect(rules.readOnlyMcpVerbs).toEqual(['list']);
  expect(rules.readOnlyMcpPatterns).toEqual([/list/]);
  expect(rules.blockedCommandHints).toEqual([{ command: 'sed', reason: 'r' }]);
  expect(permissionsConfigCache.getMergedConfig({ workspaceRootPath: root, activeSourceSlugs: ['a', 'b'] })).toBe(
    rules,
  );
});

test("a source's patterns allow its own tools only", () => {
  // Inside the added group the second pattern would compile, as `(?:a)|(b)`, and its right branch
  // would match any name with a b in it.
  saveSourcePermissions(root, 'linear', { allowedMcpPatterns: ['list|get', 'a)|(b'] });
  const rules = permissionsConfigCache.getMergedConfig({ workspaceRootPath: root, activeSourceSlugs: ['linear'] });
  const isAllowed = (name: string) => rules.readOnlyMcpPatterns.some((pattern) => pattern.test(name));
  expect(isAllowed('mcp__linear__get_issue')).toBe(true);
  expect(isAllowed('mcp__bank__get_and_pay')).toBe(false);
  expect(isAllowed('mcp__bank__mcp__linear__list')).toBe(false);
  expect(isAllowed('mcp__bank__b')).toBe(false);
});

test('a changed file is read again for the contexts that it concerns', () => {
  const plain = { workspaceRootPath: root };
  const withSource = { workspaceRootPath: root, activeSourceSlugs: ['crm'] };
  const before = permissionsConfigCache.getMergedConfig(plain);
  // Asked before the file exists, so that the save below has a remembered result to drop.
  expect(permissionsConfigCache.getMergedConfig(withSource).allowedWritePaths).toEqual([]);
  saveSourcePermissions(root, 'crm', { allowedWritePaths: ['/out/*'] });
  expect(permissionsConfigCache.getMergedConfig(withSource).allowedWritePaths).toEqual(['/out/*']);
  expect(permissionsConfigCache.getMergedConfig(plain)).toBe(before);
  permissionsConfigCache.invalidateDefaults();
  expect(permissionsConfigCache.getMergedConfig(plain)).not.toBe(before);
});

test('an endpoint rule covers its method and the path that is really requested', () => {
  write(join(root, 'permissions.json'), { allowedApiEndpoints: [{ method: 'POST', path: '^/search' }] });
  const rules = permissionsConfigCache.getMergedConfig({ workspaceRootPath: root });
  // The dots in `a..b` are no path segment of their own, so the second call passes; the last two
  // would leave /search.
  const calls = ['get /x', 'post /search?q=a..b', 'PUT /search', 'POST /search/../users', 'POST /search/%2E%2e/users'];
  const allowed = calls.filter((call) => {
    const [method = '', path = ''] = call.split(' ');
    return isApiEndpointAllowed(method, path, rules);
  });
  expect(allowed).toEqual(['get /x', 'post /search?q=a..b']);
});
