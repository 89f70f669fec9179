import { type HeadlessServer, startHeadlessServer } from '@orvik/testkit/headless-server';
import { afterAll, beforeAll, expect, test } from 'vitest';

let host: HeadlessServer;
beforeAll(async () => {
  host = await startHeadlessServer();
});
afterAll(() => host.dispose());

test('the set-up can be put off until a connection is set up', async () => {
  const { client } = host;
  const needs = async () => (await client.invoke('onboarding:getAuthState')).setupNeeds;
  expect(await needs()).toMatchObject({ needsBillingConfig: true, isFullyConfigured: false });
  await client.invoke('onboarding:deferSetup');
  expect(await needs()).toMatchObject({ needsBillingConfig: true, isFullyConfigured: true });

  // Without a key: an endpoint of the user's own may need none.
  await client.invoke('settings:setupLlmConnection', { slug: 'anthropic-api', baseUrl: 'https://models.example' });
  expect(await needs()).toMatchObject({ needsBillingConfig: false, needsCredentials: false, isFullyConfigured: true });
  await client.invoke('settings:setupLlmConnection', { slug: 'anthropic-api', baseUrl: null });
  expect(await needs()).toMatchObject({ needsCredentials: true, isFullyConfigured: false });
});

test('what this installation lacks is a failure in words', async () => {
  const { client } = host;
  expect(await client.invoke('onboarding:startClaudeOAuth')).toMatchObject({ success: false, error: /./ });
  expect(await client.invoke('onboarding:validateMcp', 'https://mcp.example')).toMatchObject({ success: false });
  expect(await client.invoke('onboarding:startMcpOAuth', 'https://mcp.example', 0)).toMatchObject({
    error: 'callbackPort is required — client must run a local callback server',
  });
});
