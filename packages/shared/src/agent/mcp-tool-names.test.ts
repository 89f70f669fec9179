/*
 * Checks how a tool name is split into source and action and which actions count as reading; the
 * verdict builds on the split, so known slugs can change it.
 */
import { expect, test } from 'vitest';
import { isReadOnlyMcpToolName, parseMcpToolName } from './mcp-tool-names.ts';

const verbs = ['get', 'list', 'search', 'read', 'status', 'count'];

// "slack_get_channel_history" passes because "slack" repeats the slug and "get" follows. A
// trailing "list" counts only in a name of two words, so "issues_list_all" fails.
test.each([
  ['mcp__linear__get_issue', true],
  ['mcp__linear__getIssue', true],
  ['mcp__slack__slack_get_channel_history', true],
  ['mcp__linear__delete_account', false],
  ['mcp__slack__send_thread_reply', false],
  ['mcp__linear__get_or_create_issue', false],
  ['mcp__github__issues_list', true],
  ['mcp__github__issues_list_all', false],
  ['mcp__github__repo_status', false],
  ['mcp__github__status_repo', true],
])('%s only reads: %s', (name, reads) => {
  expect(isReadOnlyMcpToolName(name, verbs)).toBe(reads);
  expect(isReadOnlyMcpToolName(name, [])).toBe(false);
});

test('the longest known slug is the source of a tool', () => {
  const name = 'mcp__shop__get__refund';
  expect(parseMcpToolName(name)).toEqual({ sourceSlug: 'shop', actionName: 'get__refund' });
  expect(parseMcpToolName(name, ['shop', 'shop__get'])).toEqual({ sourceSlug: 'shop__get', actionName: 'refund' });
  // The action is now just "refund"; "get" went to the slug and no longer vouches for it.
  expect(isReadOnlyMcpToolName(name, verbs, ['shop__get'])).toBe(false);
  expect(['mcp__x', 'mcp____tool', 'Read'].map((other) => parseMcpToolName(other))).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
});
