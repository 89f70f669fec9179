/*
 * Measures what a turn costs through the headless server against the bare agent SDK. Both talk to
 * a local endpoint with scripted replies, so no real model's speed enters the result. Endpoint and
 * server start first, and the server is disposed of before the endpoint it calls.
 */
import { query } from '@anthropic-ai/claude-agent-sdk';
import { resolveClaudeBinaryPath } from '@orvik/shared/agent/backend/runtime-paths';
import type { SessionEvent } from '@orvik/shared/protocol/session-events';
import { cleanEnvironment } from '../../clean-env.ts';
import { startHeadlessServer } from '../../headless-server.ts';
import { startModelEndpoint } from '../../model-endpoint.ts';
import { compare } from '../compare.ts';

const endpoint = await startModelEndpoint();
// `compare` runs three tasks once as a warm-up and five times measured, 18 turns in all, so the
// replies leave room to spare.
endpoint.script(...Array.from({ length: 100 }, () => ({ reply: [{ text: 'Hello.' }] })));
const env = cleanEnvironment({
  ANTHROPIC_BASE_URL: endpoint.url,
  ANTHROPIC_API_KEY: 'test-key',
  CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
});
const pathToClaudeCodeExecutable = resolveClaudeBinaryPath();
const { client, workspace, dispose } = await startHeadlessServer({ modelUrl: endpoint.url });
const createSession = () => client.invoke('sessions:create', workspace.id, { name: 'Named' });
/**
 * Its first turn falls into the warm-up, so the measured ones are further turns.
 */
const { id: liveSession } = await createSession();

await compare(
  {
    name: 'Turn of the bare agent SDK',
    run: async () => {
      const options = { env, settingSources: [], ...(pathToClaudeCodeExecutable && { pathToClaudeCodeExecutable }) };
      for await (const message of query({ prompt: 'Hi', options })) if (message.type === 'result') return;
    },
  },
  [
    { name: 'First turn of a session, from creation to end', run: async () => runTurn((await createSession()).id) },
    { name: 'Further turn on the live process', run: () => runTurn(liveSession) },
  ],
  5,
);
await dispose();
await endpoint.close();

async function runTurn(sessionId: string): Promise<void> {
  // Listens before the message is sent, or a quick turn could end unheard. Events of other
  // sessions are skipped.
  const ended = new Promise<void>((resolve, reject) => {
    const stop = client.on('session:event', (event: SessionEvent) => {
      if (event.sessionId !== sessionId) return;
      if (event.type === 'error' || event.type === 'typed_error') reject(new Error(JSON.stringify(event)));
      if (event.type !== 'complete') return;
      stop();
      resolve();
    });
  });
  await client.invoke('sessions:sendMessage', sessionId, 'Hi');
  await ended;
}
