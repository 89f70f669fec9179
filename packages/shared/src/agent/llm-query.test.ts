/*
 * Asks a scripted model endpoint and checks both ends: the request bodies that arrived there and
 * the answer, warning or rejection that came back. Replies are scripted before the question is
 * asked, and a fresh endpoint for each test keeps turns() free of earlier requests. The last table
 * makes no use of the endpoint and feeds hand-made messages to consumeLlmQueryMessages, to show
 * when partial text outlives a failure.
 */
import type { SDKMessage } from '@anthropic-ai/claude-agent-sdk';
import { type ModelEndpoint, startModelEndpoint } from '@orvik/testkit/model-endpoint';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { consumeLlmQueryMessages, queryLlm, runMiniCompletion } from './llm-query.ts';

let endpoint: ModelEndpoint;
beforeEach(async () => {
  endpoint = await startModelEndpoint({ everyRequest: true });
});
afterEach(() => endpoint.close());

/**
 * A function, because endpoint has no value until beforeEach has run; reading its url while the
 * module loads would throw.
 */
const context = (miniModel: string | undefined) => ({
  miniModel,
  envOverrides: { ANTHROPIC_BASE_URL: endpoint.url, ANTHROPIC_API_KEY: 'test-key' },
});

test('a mini completion asks once, with as little thinking as the model allows', async () => {
  endpoint.script({ reply: [{ text: '  A title \n' }] }, { reply: [{ text: 'x' }] }, { reply: [{ text: 'x' }] });
  // The prompt names this very file, which contains the words 'a mini completion'. The last check
  // would find them if the file's content were put into the request.
  expect(await runMiniCompletion(`Name @${import.meta.filename}`, context('claude-haiku-4-5'))).toBe('A title');
  await runMiniCompletion('Name this', context('claude-opus-5-5'));
  await runMiniCompletion('Name this', context('glm-4'));
  const bodies = endpoint.turns().map(({ body }) => body);
  expect(bodies.map((body) => [body?.model, body?.tools?.length ?? 0])).toEqual([
    ['claude-haiku-4-5', 0],
    ['claude-opus-5-5', 0],
    ['glm-4', 0],
  ]);
  expect(bodies[0]?.thinking).not.toMatchObject({ type: 'enabled' });
  // This model counts as one whose thinking cannot be turned off, so low effort takes the place of
  // disabling it.
  expect(bodies[1]).toMatchObject({ thinking: { type: 'adaptive' }, output_config: { effort: 'low' } });
  expect(JSON.stringify(bodies[0]?.system)).toContain('Reply with ONLY the requested text.');
  // A file that the text names stays where it is.
  expect(JSON.stringify(bodies[0]?.messages)).not.toContain('a mini completion');
});

test('a failed request gives no answer', async () => {
  const { miniModel: _, ...rest } = context(undefined);
  // Rejected before a query starts, so no reply needs to be scripted yet.
  await expect(runMiniCompletion('x', { ...rest, miniModel: undefined })).rejects.toThrow(
    'config.miniModel is required',
  );
  endpoint.script({
    status: 400,
    errorType: 'invalid_request_error',
    message: 'prompt is too long: 9 tokens > 8 maximum',
  });
  await expect(runMiniCompletion('Name this', context('claude-haiku-4-5'))).rejects.toThrow(/too long/i);
  // The executable announces a retry after a 401; the query ends at that message instead of
  // sitting through the repeats.
  endpoint.script({ status: 401, errorType: 'authentication_error', message: 'invalid x-api-key' });
  await expect(queryLlm({ prompt: 'x' }, context('claude-haiku-4-5'))).rejects.toThrow('Authentication failed');
});

test('a model that says nothing is not waited for', async () => {
  endpoint.script({ hang: true });
  // The limit is given in milliseconds and reported in seconds: 1000 becomes 'within 1 seconds'.
  const answer = runMiniCompletion('Name this', { ...context('claude-haiku-4-5'), limitMs: 1000 });
  await expect(answer).rejects.toThrow('no answer within 1 seconds');
});

test('a query keeps its output limit and says which wish it could not meet', async () => {
  endpoint.script({ reply: [{ text: 'Answer' }] });
  // Temperature 0 is falsy but still a wish, so it must lead to the warning. The limit of 321
  // travels as an environment variable and arrives as max_tokens.
  const request = { prompt: 'x', systemPrompt: 'Be kind.', model: 'claude-opus-4-8', maxTokens: 321, temperature: 0 };
  const { text, warning } = await queryLlm(request, context('claude-haiku-4-5'));
  expect([text, warning]).toEqual(['Answer', expect.stringContaining('temperature 0 was not applied')]);
  expect(endpoint.turns()[0]?.body).toMatchObject({ model: 'claude-opus-4-8', max_tokens: 321 });
  expect(JSON.stringify(endpoint.turns()[0]?.body?.system)).toContain('Be kind.');
});

async function* stream(...messages: (object | Error)[]): AsyncGenerator<SDKMessage> {
  for (const message of messages) {
    if (message instanceof Error) throw message;
    // The round trip through JSON drops undefined fields, so a stop without reasons has no errors
    // key at all, and its any result passes as an SDKMessage.
    yield JSON.parse(JSON.stringify(message));
  }
}
const says = (text: string, more: object = {}) => ({
  type: 'assistant',
  message: { content: [{ type: 'text', text }] },
  ...more,
});
const stopped = (subtype: string, errors?: string[]) => ({ type: 'result', subtype, errors, num_turns: 10 });

// In the stop with reasons, the final Error is not reached, because reading ends at the result;
// otherwise 'exit 1' would replace the better warning. In the refusal, the text marked with an
// error is left out, so only 'half' remains.
test.each([
  ['text', [says('  hello '), { type: 'result', subtype: 'success' }], { text: 'hello' }],
  [
    'a structured answer',
    [says('x'), { type: 'result', subtype: 'success', structured_output: { a: 1 } }],
    { text: '{\n  "a": 1\n}' },
  ],
  [
    'a stop with its reasons',
    [says('half'), stopped('error_max_turns', ['x', 'y']), new Error('exit 1')],
    { text: 'half', warning: 'Model stopped at max turns — x; y (num_turns=10)' },
  ],
  ['an unknown stop', [stopped('error_new')], { text: '', warning: 'Model stopped (error_new) (num_turns=10)' }],
  [
    'a failure after some text',
    [says('half'), new Error('gone')],
    { text: 'half', warning: 'Model stopped early: gone' },
  ],
  [
    'a refusal after some text',
    [
      says('half'),
      says('API Error', { error: 'rate_limit' }),
      { type: 'result', subtype: 'success', is_error: true, result: 'API Error' },
    ],
    { text: 'half', warning: 'Model stopped early: API Error' },
  ],
])('%s is an answer', async (_, messages, expected) => {
  expect(await consumeLlmQueryMessages(stream(...messages))).toEqual(expected);
});
