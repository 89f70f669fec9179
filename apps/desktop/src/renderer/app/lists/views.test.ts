/*
 * Runs the view evaluator on one fixed session, first with the default views and then with single
 * expressions, including ones that can't be evaluated.
 */
import { getDefaultViews } from '@orvik/shared/views/storage';
import { expect, test, vi } from 'vitest';
import type { SessionMeta } from '../session/types.ts';
import { createViewEvaluator } from './view-fields.ts';

const session: SessionMeta = {
  id: 's',
  workspaceId: 'w',
  workspaceRootPath: '/w',
  createdAt: 1,
  lastUsedAt: 2,
  messageCount: 3,
  isProcessing: true,
  permissionMode: 'safe',
  lastMessageRole: 'plan',
  labels: ['web'],
  tokenUsage: { inputTokens: 1, outputTokens: 2, totalTokens: 3, contextTokens: 4, costUsd: 0.5 },
};

test('the views of a new workspace hold for the sessions that they are meant for', () => {
  const views = createViewEvaluator(getDefaultViews())(session);
  expect(views.map(({ id }) => id)).toEqual(['view-plan', 'view-explore', 'view-processing']);
});

// The last three fail in different ways: an unknown name, a result of 3 where only `true` counts,
// and an expression that doesn't parse.
test.each([
  ['sessionStatus == "todo"', false],
  ['tokenUsage.costUsd > 0.4 and labelCount == 1', true],
  ['"web" in labels', true],
  ['nothing == 1', false],
  ['messageCount', false],
  ['messageCount >', false],
])('%s is %s', (expression, expected) => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(createViewEvaluator([{ id: 'v', name: 'V', expression }])(session).length > 0).toBe(expected);
  warn.mockRestore();
});
