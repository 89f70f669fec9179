import { existsSync } from 'node:fs';
import { loadSession } from '@orvik/shared/sessions/storage';
import { type HeadlessServer, startHeadlessServer } from '@orvik/testkit/headless-server';
import { afterAll, beforeAll, expect, test } from 'vitest';

let host: HeadlessServer;
beforeAll(async () => {
  host = await startHeadlessServer();
});
afterAll(() => host.dispose());

test('statuses are listed in their order, which only known ones can change', async () => {
  const { client, workspace } = host;
  const ids = async () => (await client.invoke('statuses:list', workspace.name)).map(({ id }) => id);
  expect(await ids()).toEqual(['backlog', 'todo', 'needs-review', 'done', 'cancelled']);
  await expect(client.invoke('statuses:reorder', workspace.id, ['done', 'x'])).rejects.toThrow('Invalid status ID: x');
  expect((await ids())[0]).toBe('backlog');
  await client.invoke('statuses:reorder', workspace.id, ['todo', 'backlog']);
  expect((await ids()).slice(0, 2)).toEqual(['todo', 'backlog']);
  await expect(client.invoke('statuses:list', 'nowhere')).rejects.toThrow('Workspace not found');
});

test('a deleted label leaves open sessions for good', async () => {
  const { client, workspace } = host;
  const changes: string[] = [];
  client.on('labels:changed', (workspaceId) => changes.push(workspaceId));
  const label = await client.invoke('labels:create', workspace.name.toUpperCase(), { name: 'Café Déjà Vu' });
  expect(label.id).toBe('cafe-deja-vu');
  await expect(client.invoke('labels:create', workspace.id, { name: 'x', parentId: 'none' })).rejects.toThrow(
    "Parent label 'none' not found",
  );
  expect(changes).toEqual([workspace.id]);

  const session = await client.invoke('sessions:create', workspace.id, { labels: ['priority::3', 'cafe-deja-vu'] });
  expect(await client.invoke('labels:delete', workspace.id, 'priority')).toEqual({ stripped: 1 });
  await client.invoke('sessions:sendMessage', session.id, 'Hi');
  await expect.poll(() => loadSession(workspace.rootPath, session.id)?.messages.length).toBe(2);
  expect(loadSession(workspace.rootPath, session.id)?.labels).toEqual(['cafe-deja-vu']);
});

test('a deleted project sets its sessions free', async () => {
  const { client, workspace } = host;
  const lists: number[] = [];
  client.on('projects:changed', (workspaceId, projects) => {
    if (workspaceId === workspace.id) lists.push(projects.length);
  });
  const project = await client.invoke('projects:create', workspace.name, { name: '  ' });
  expect(project).toMatchObject({ name: 'New Project', slug: 'new-project' });
  const asset = { filename: 'a/notes.txt', text: 'one' };
  await client.invoke('projects:uploadAsset', workspace.id, project.slug, asset);
  expect(await client.invoke('projects:uploadAsset', workspace.id, project.slug, asset)).toMatchObject({
    filename: 'notes-2.txt',
  });
  await client.invoke('projects:deleteAsset', workspace.id, project.slug, 'missing');
  expect(await client.invoke('projects:listAssets', workspace.id, project.slug)).toHaveLength(2);
  await client.invoke('projects:update', workspace.id, project.slug, { name: 'Renamed', slug: 'other' });
  const loaded = await client.invoke('projects:getOne', workspace.id, project.id);
  expect(loaded?.config).toMatchObject({ name: 'Renamed', slug: project.slug });

  const session = await client.invoke('sessions:create', workspace.id, { projectId: project.id });
  await client.invoke('projects:delete', workspace.id, project.slug);
  await client.invoke('projects:delete', workspace.id, project.slug);
  expect((await client.invoke('sessions:getMessages', session.id))?.projectId).toBeUndefined();
  expect(existsSync(loaded?.folderPath ?? '')).toBe(false);
  expect(await client.invoke('projects:get', 'nowhere')).toEqual([]);
  expect(lists).toEqual([1, 1, 1, 1, 1, 0]);
});
