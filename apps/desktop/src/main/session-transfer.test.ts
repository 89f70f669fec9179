import { addWorkspace } from '@orvik/shared/config/storage';
import { DEFAULT_WORKSPACES_DIR } from '@orvik/shared/workspaces/paths';
import { type HeadlessServer, startHeadlessServer } from '@orvik/testkit/headless-server';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { transferSession } from './session-transfer.ts';

let server: HeadlessServer;
beforeAll(async () => {
  server = await startHeadlessServer();
});
afterAll(() => server?.dispose());

test('copies a session between workspaces of this machine and of a remote server', async () => {
  const { sessionManager, port, token } = server.server;
  const { workspace } = server;
  const other = await addWorkspace({ name: 'Other', rootPath: `${DEFAULT_WORKSPACES_DIR}/other` });
  // The server itself plays the remote one: there, the workspace has its own id.
  const far = await addWorkspace({
    name: 'Far',
    rootPath: `${DEFAULT_WORKSPACES_DIR}/far`,
    remoteServer: { url: `ws://127.0.0.1:${port}`, token, remoteWorkspaceId: other.id },
  });
  const session = await sessionManager.createSession(workspace.id, { name: 'Original' });
  const copy = async (sessionId: string, sourceWorkspaceId: string, targetWorkspace: string) => {
    const progress: number[][] = [];
    const onProgress = (...step: number[]) => progress.push(step);
    const result = await transferSession(sessionManager, {
      sessionId,
      sourceWorkspaceId,
      targetWorkspace,
      onProgress,
    });
    expect(progress).toEqual([
      [0, 1],
      [1, 1],
    ]);
    return result.sessionId;
  };
  const sent = await copy(session.id, workspace.id, 'far');
  const back = await copy(sent, far.id, workspace.id);
  const places = sessionManager.getSessions().map(({ id, workspaceId }) => [id, workspaceId]);
  expect(places).toEqual(
    expect.arrayContaining([
      [session.id, workspace.id],
      [sent, other.id],
      [back, workspace.id],
    ]),
  );
  expect(places).toHaveLength(3);
  await expect(copy('unknown', workspace.id, other.id)).rejects.toThrow('Failed to export session unknown');
});
