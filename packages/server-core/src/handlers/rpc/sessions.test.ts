/*
 * Drives the session handlers through clients of a headless server and checks the answers, the
 * pushed events and the files on disk. The cases in the `describe` block share one server, whose
 * list of events is emptied before each of them, and they queue scripted turns where the pace or
 * failure of the agent matters. The two cases at the end start servers of their own, as one needs
 * a restart and the other a model endpoint on the network. A promise inside a scripted turn holds
 * the agent at a known point until the case lets it go on.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { AgentEvent } from '@orvik/shared/agent/backend/events';
import type { SessionEvent } from '@orvik/shared/protocol/session-events';
import { type HeadlessServer, startHeadlessServer } from '@orvik/testkit/headless-server';
import { startModelEndpoint } from '@orvik/testkit/model-endpoint';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';

describe('with a scripted agent', () => {
  let host: HeadlessServer;
  beforeAll(async () => {
    host = await startHeadlessServer();
  });
  // `splice` empties the array in place, so the host goes on filling the list that the cases read.
  // Sessions are not cleared: what one case creates and does not delete is still there for the
  // next.
  beforeEach(() => void host.events.splice(0));
  afterAll(() => host.dispose());

  const createSession = () => host.client.invoke('sessions:create', host.workspace.id, { name: 'Test' });

  test('a message is on disk before it is acknowledged, and a later failure comes as an event', async () => {
    // The turn stands still at this promise, so whatever is checked before `failure.resolve()` is
    // true while the agent is still at work.
    const failure = Promise.withResolvers<void>();
    host.script.turns.push([{ wait: failure.promise }, { throws: new Error('The provider is down') }]);
    const { id, sessionFolderPath } = await createSession();

    const answer = await host.client.invoke('sessions:sendMessage', id, 'Hello');
    expect(answer).toEqual({ accepted: true, messageId: expect.any(String) });
    const stored = readFileSync(join(sessionFolderPath, 'session.jsonl'), 'utf8').split('\n');
    // Each line of the transcript is one JSON value. A text that ends in a line break splits into
    // a last empty piece, which `JSON.parse` would reject, hence the `{}` in its place.
    expect(stored.map((line) => (line ? JSON.parse(line) : {}))).toContainEqual(
      expect.objectContaining({ id: answer.messageId, type: 'user', content: 'Hello' }),
    );
    // The answer has arrived although the turn is held, so being accepted says nothing about how
    // the turn ends.
    expect(host.events.map(({ type }) => type)).not.toContain('complete');

    failure.resolve();
    // A failed turn ends with `complete` too. Waiting until it is the last event makes sure that
    // the error sent before it has come in.
    await vi.waitFor(() => expect(host.events.at(-1)?.type).toBe('complete'));
    const errors = host.events.filter(({ type }) => type === 'error');
    // The array must match in length as well, so this also shows that the failure is reported once
    // and not twice.
    expect(errors).toEqual([expect.objectContaining({ sessionId: id, error: 'The provider is down' })]);
  });

  test('a message to no session, and one that is no text, are refused', async () => {
    await expect(host.client.invoke('sessions:sendMessage', 'no-session', 'Hi')).rejects.toThrow(
      'Session no-session not found',
    );
    const { id } = await createSession();
    // This level is not in the enum of the options schema. The handler parses the options before
    // it sends, so the refusal has to leave the session without messages.
    const options = { thinkingLevel: 'extreme' };
    await expect(host.client.invoke<string>('sessions:sendMessage', id, 'Hi', [], [], options)).rejects.toThrow();
    expect(await host.client.invoke('sessions:getMessages', id)).toMatchObject({ messages: [] });
  });

  test('other windows of the workspace hear of a new session, its creator gets it as the answer', async () => {
    const other = host.connect();
    const heard: SessionEvent[] = [];
    other.on('session:event', (event) => heard.push(event));
    // The awaited answer proves that the second connection is up. Without it the session could be
    // created before this window is able to hear of it.
    await other.invoke('sessions:get');

    const { id } = await createSession();
    await vi.waitFor(() => expect(heard).toEqual([{ type: 'session_created', sessionId: id }]));
    // The push leaves out the client that asked. The other window has its event by now, so an
    // empty list here is no matter of being too early.
    expect(host.events).toEqual([]);
    expect((await other.invoke('sessions:get')).map((session) => session.id)).toContain(id);
    other.destroy();
  });

  test('an answer is news once the window that showed its session has gone', async () => {
    const gone = Promise.withResolvers<void>();
    const answer: AgentEvent[] = [{ type: 'text_complete', text: 'Done', isIntermediate: false }, { type: 'complete' }];
    host.script.turns.push([{ wait: gone.promise }, ...answer]);
    const { id } = await createSession();
    const window = host.connect();
    // The command handler notes this client as the viewer of the workspace. Only because of that
    // does its disconnect clear the session being looked at.
    await window.invoke('sessions:command', id, { type: 'setActiveViewing', workspaceId: host.workspace.id });
    await window.invoke('sessions:sendMessage', id, 'Take your time');
    window.destroy();
    const { wsServer } = host.server;
    // The one client left is the host's own. The turn may go on only after the server has noticed
    // the disconnect, or the answer could still count as seen.
    await vi.waitFor(() => expect(wsServer.getConnectedClientCount()).toBe(1));
    gone.resolve();
    // Nothing is left to await once the turn runs on by itself, so the session is asked for again
    // and again until it is marked unread.
    await vi.waitFor(async () => {
      expect(await host.client.invoke('sessions:getMessages', id)).toMatchObject({ hasUnread: true });
    });
  });

  // Each row has a command and a part of the message that refuses it. `constructor` is a name that
  // plain objects inherit, so its row would catch a lookup by type that takes inherited properties
  // for commands.
  test.each([
    [{ type: 'explode' }, 'Unknown session command: {"type":"explode"}'],
    [{ type: 'constructor' }, 'Unknown session command'],
    [{ type: 'setPermissionMode', mode: 'explore' }, 'Valid values: safe, ask, guarded, allow-all'],
    [{ type: 'setThinkingLevel', level: 'extreme' }, "Valid values: 'off', 'low', 'medium', 'high', 'xhigh', 'max'"],
    [{ type: 'setLabels', labels: 'urgent' }, 'Invalid session command'],
  ])('refuses the command %j', async (command, error) => {
    const { id } = await createSession();
    await expect(host.client.invoke<string>('sessions:command', id, command)).rejects.toThrow(error);
  });

  test('commands change the session', async () => {
    const { id, sessionFolderPath } = await createSession();
    await host.client.invoke('sessions:command', id, { type: 'rename', name: 'Renamed' });
    await host.client.invoke('sessions:command', id, { type: 'flag' });
    await host.client.invoke('sessions:command', id, { type: 'setThinkingLevel', level: 'high' });
    await host.client.invoke('sessions:command', id, { type: 'setPermissionMode', mode: 'safe' });
    // The answer carries the fields of the session beside its messages, so one call shows the
    // result of all four commands.
    expect(await host.client.invoke('sessions:getMessages', id)).toMatchObject({
      name: 'Renamed',
      isFlagged: true,
      thinkingLevel: 'high',
      permissionMode: 'safe',
    });
    const copied = await host.client.invoke('sessions:command', id, { type: 'copyPath' });
    expect(copied).toEqual({ success: true, path: sessionFolderPath });
    await host.client.invoke('sessions:delete', id);
    // For a deleted session this command answers with a failure and does not throw, and the path
    // is no longer given.
    expect(await host.client.invoke('sessions:command', id, { type: 'copyPath' })).toEqual({ success: false });
    expect(existsSync(sessionFolderPath)).toBe(false);
  });

  test('lists the files beside the transcript, and tells of changes once a burst is over', async () => {
    const { id, sessionFolderPath: folder } = await createSession();
    // `empty` never gets a file and must therefore be missing from the list, while `data` appears
    // because of the file written into it below.
    for (const name of ['data', 'empty']) mkdirSync(join(folder, name), { recursive: true });
    writeFileSync(join(folder, 'a.txt'), 'text');
    // The first two names must stay out of the list: one is hidden, the other begins with the name
    // of the transcript, as its temporary copy does.
    for (const name of ['.hidden', 'session.jsonl.1.ab.tmp', 'data/b.txt']) writeFileSync(join(folder, name), '');
    const files = await host.client.invoke('sessions:getFiles', id);
    // The type is compared before the name, and "directory" sorts before "file", so `data` comes
    // ahead of `a.txt`. The sizes are bytes: 4 for "text", 0 for the file without content.
    expect(files).toEqual([
      {
        name: 'data',
        path: join(folder, 'data'),
        type: 'directory',
        children: [{ name: 'b.txt', path: join(folder, 'data/b.txt'), type: 'file', size: 0 }],
      },
      { name: 'a.txt', path: join(folder, 'a.txt'), type: 'file', size: 4 },
    ]);

    const changes: string[] = [];
    host.client.on('sessions:filesChanged', (sessionId) => changes.push(sessionId));
    const { id: otherId } = await createSession();
    // A client has one watch at a time. The next call replaces this one, which is why the notes
    // written to the other session further down must go unheard.
    await host.client.invoke('sessions:watchFiles', otherId);
    await host.client.invoke('sessions:watchFiles', id);
    await host.client.invoke('sessions:command', id, { type: 'flag' });
    // Flagging is a change to the session itself and not to a file beside it. The wait is three
    // times the quiet period of 100 ms, so a push made by mistake would have arrived.
    await delay(300);
    expect(changes).toEqual([]);
    await host.client.invoke('sessions:setNotes', otherId, 'elsewhere');
    // Both writes fall into one quiet period. The second restarts the timer of the first, so a
    // single push follows for the two.
    for (const text of ['one', 'two']) writeFileSync(join(folder, 'a.txt'), text);
    await vi.waitFor(() => expect(changes).toEqual([id]));

    await host.client.invoke('sessions:unwatchFiles');
    await host.client.invoke('sessions:setNotes', id, 'three');
    // Twice the quiet period: a watch that was still alive would have reported the new notes by
    // now.
    await delay(200);
    expect(changes).toEqual([id]);
    expect(await host.client.invoke('sessions:getNotes', id)).toBe('three');
    // Writing to an unknown session has to fail, as the text would be lost unnoticed. Reading its
    // notes does not fail.
    await expect(host.client.invoke('sessions:setNotes', 'no-session', '')).rejects.toThrow(
      'Session not found: no-session',
    );
    expect(await host.client.invoke('sessions:getNotes', 'no-session')).toBe('');
  });

  test('finds sessions by what was said in them, but not hidden ones', async () => {
    const { id } = await createSession();
    const hidden = await host.client.invoke('sessions:create', host.workspace.id, { hidden: true });
    // Both sessions get the same words, so only the hidden flag can explain why one of them is not
    // found.
    for (const sessionId of [id, hidden.id]) {
      await host.client.invoke('sessions:sendMessage', sessionId, 'A word like "Quokka"');
    }
    // The query differs from the message in case, and its quotes are escaped in the stored JSON.
    // It still has to match what was said.
    const found = await host.client.invoke('sessions:searchContent', host.workspace.id, '"quokka"');
    expect(found).toMatchObject([{ sessionId: id, matchCount: 1 }]);
    expect(await host.client.invoke('sessions:searchContent', 'nowhere', 'quokka')).toEqual([]);
  });

  test('a session moves through a bundle', async () => {
    const { id } = await createSession();
    await host.client.invoke('sessions:sendMessage', id, 'To be copied');
    // Sending returns as soon as the user's message is on disk. The bundle must not be made before
    // the turn is over, or it would lack the answer.
    await vi.waitFor(() => expect(host.events.at(-1)?.type).toBe('complete'));
    const bundle = await host.client.invoke('sessions:export', id);
    await expect(host.client.invoke<string>('sessions:import', host.workspace.id, bundle, 'copy')).rejects.toThrow(
      'Invalid dispatch mode: copy',
    );
    const { sessionId } = await host.client.invoke('sessions:import', host.workspace.id, bundle, 'fork');
    // A fork gets an id of its own, so it can live beside the original in the same workspace.
    expect(sessionId).not.toBe(id);
    const copy = await host.client.invoke('sessions:getMessages', sessionId);
    expect(copy?.messages.map(({ content }) => content)).toEqual(['To be copied', 'Answer']);

    // An export is made for the workspace of the caller, so a connection that has none is refused
    // even with a valid session id.
    const stranger = host.connect({ workspaceId: undefined });
    await expect(stranger.invoke('sessions:export', id)).rejects.toThrow('No workspace context');
    stranger.destroy();
  });
});

test('a deleted session stays away, though it ran and was shared and the viewer is silent', async () => {
  // Only a POST is answered, which lets the sharing succeed. Any other request stays open without
  // a response, so whoever waits for one must give up by itself.
  const viewer = createServer((request, response) => {
    if (request.method === 'POST') response.end(JSON.stringify({ id: 'copy', url: 'https://viewer.example/copy' }));
  });
  // Port 0 lets the system choose a free port, which has to be read back from `address()` before
  // the URL can be built.
  await new Promise<void>((resolve) => viewer.listen(0, '127.0.0.1', resolve));
  const address = viewer.address();
  vi.stubEnv('ORVIK_VIEWER_URL', `http://127.0.0.1:${typeof address === 'object' ? address?.port : ''}`);
  // The turn would wait for a minute, so the deletion meets a session that is still running.
  const host = await startHeadlessServer({ script: { turns: [[{ wait: 60_000 }]] } });
  let next: HeadlessServer | undefined;
  try {
    const { id, sessionFolderPath } = await host.client.invoke('sessions:create', host.workspace.id);
    const shared = await host.client.invoke('sessions:command', id, { type: 'shareToViewer' });
    expect(shared).toMatchObject({ success: true });
    await host.client.invoke('sessions:sendMessage', id, 'Work for long');

    const startedAt = Date.now();
    await host.client.invoke('sessions:delete', id);
    // The limit leaves room for giving up on the silent viewer, but is far below the 60 seconds of
    // the turn, so waiting for the agent to finish would fail here.
    expect(Date.now() - startedAt).toBeLessThan(15_000);
    expect(host.events.at(-1)).toEqual({ type: 'session_deleted', sessionId: id });
    // Longer than a late save would take.
    await delay(1_000);
    // A save that was still under way at the deletion would have brought the folder back by now.
    expect(existsSync(sessionFolderPath)).toBe(false);

    await host.dispose();
    // A new start would list the session again if enough of it were left on disk.
    next = await startHeadlessServer({ isRestart: true });
    expect(await next.client.invoke('sessions:get')).toEqual([]);
    expect(existsSync(sessionFolderPath)).toBe(false);
  } finally {
    // When all went well this is the second call for the same host, so `dispose` must bear being
    // repeated. `next` is undefined if the case failed before the restart.
    await host.dispose();
    await next?.dispose();
    // `close` takes no new connections but does not break off requests in progress. The unanswered
    // ones would keep the server open, so they are cut first.
    viewer.closeAllConnections();
    viewer.close();
    vi.unstubAllEnvs();
  }
});

// The case may take longer than the 45 seconds of the wait inside it, so a missing `complete` is
// reported by that wait, along with the events that did come.
test('a real agent answers over the network', { timeout: 60_000 }, async () => {
  const endpoint = await startModelEndpoint();
  const todos = [{ content: 'Add', status: 'in_progress', activeForm: 'Adding' }];
  // The first reply calls a tool, so the agent has to run it and ask the model a second time. The
  // second reply is plain text and ends the turn.
  endpoint.script({ reply: [{ tool: 'TodoWrite', input: { todos } }] }, { reply: [{ text: 'Four' }] });
  const host = await startHeadlessServer({ modelUrl: endpoint.url });
  try {
    const { id } = await host.client.invoke('sessions:create', host.workspace.id);
    await host.client.invoke('sessions:sendMessage', id, 'What is two and two?');
    // A title may come before the end or after it.
    await vi.waitFor(() => expect(host.events.map(({ type }) => type)).toContain('complete'), { timeout: 45_000 });
    const session = await host.client.invoke('sessions:getMessages', id);
    // The objects may have more fields than these, but the array must have exactly three entries:
    // the tool call and its outcome share one message.
    expect(session?.messages).toMatchObject([
      { role: 'user', content: 'What is two and two?' },
      { toolName: 'TodoWrite', toolInput: { todos }, toolStatus: 'completed' },
      { role: 'assistant', content: 'Four' },
    ]);
  } finally {
    await host.dispose();
    await endpoint.close();
  }
});
