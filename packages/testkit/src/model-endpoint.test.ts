/*
 * Runs the real agent executable against the scripted model endpoint, through one tool call and a
 * final answer. The endpoint's record of requests then shows what the agent and its tool gave away
 * of this process's environment.
 */
import { createRequire } from 'node:module';
import { query } from '@anthropic-ai/claude-agent-sdk';
import { afterEach, expect, test } from 'vitest';
import { cleanEnvironment } from './clean-env.ts';
import { type ModelEndpoint, startModelEndpoint } from './model-endpoint.ts';

let endpoint: ModelEndpoint;
afterEach(() => endpoint.close());

test('the real agent runs a turn with a tool call and sees nothing of this machine', async () => {
  endpoint = await startModelEndpoint();
  // Marks this process's environment. The tool runs `env`, whose output goes back to the model, so
  // a leaked variable would show up in the recorded requests.
  process.env.ANTHROPIC_API_KEY = 'outside-marker';
  process.env.ORVIK_TEST_SECRET = 'outside-marker';
  endpoint.script(
    { reply: [{ text: ['Let me ', 'look.'] }, { tool: 'Bash', input: { command: 'env; echo made-by-tool' } }] },
    { reply: [{ text: 'Done.' }] },
  );

  const messages = [];
  for await (const message of query({
    prompt: 'Look around',
    options: {
      env: cleanEnvironment({ ANTHROPIC_BASE_URL: endpoint.url, ANTHROPIC_API_KEY: 'test-key' }),
      pathToClaudeCodeExecutable: agentExecutable(),
      permissionMode: 'bypassPermissions',
      allowDangerouslySkipPermissions: true,
      settingSources: [],
    },
  })) {
    messages.push(message);
  }

  expect(messages.at(-1)).toMatchObject({ type: 'result', subtype: 'success', result: 'Done.' });
  // One request that gets the tool call and one that brings its result.
  expect(endpoint.turns()).toHaveLength(2);
  const sent = JSON.stringify(endpoint.requests);
  expect(sent).toContain('made-by-tool');
  expect(sent).not.toContain('outside-marker');
});

/**
 * Resolves from the SDK's own location, as the package with the executable is a dependency of the
 * SDK and may not be reachable from here. On Linux with x64 its name ends in "linux-x64".
 */
function agentExecutable(): string {
  const fromSdk = createRequire(import.meta.resolve('@anthropic-ai/claude-agent-sdk'));
  return fromSdk.resolve(`@anthropic-ai/claude-agent-sdk-${process.platform}-${process.arch}/claude`);
}
