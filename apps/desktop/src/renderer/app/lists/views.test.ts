import { getDefaultViews } from '@orvik/shared/views/storage';
import { expect, test, vi } from 'vitest';
import type { SessionMeta } from '../session/types.ts';
import { compileView, sessionFilterFields } from './view-fields.ts';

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
  const fields = sessionFilterFields(session);
  expect(
    getDefaultViews()
      .filter((view) => compileView(view)(fields))
      .map(({ id }) => id),
  ).toEqual(['view-plan', 'view-explore', 'view-processing']);
});

test.each([
  ['sessionStatus == "todo"', false],
  ['tokenUsage.costUsd > 0.4 and labelCount == 1', true],
  ['"web" in labels', true],
  ['nothing == 1', false],
  ['messageCount', false],
  ['messageCount >', false],
])('%s is %s', (expression, expected) => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(compileView({ id: 'v', name: 'V', expression })(sessionFilterFields(session))).toBe(expected);
  warn.mockRestore();
});
