/*
 * Stands in for the model service in tests: it records each request, picks the next step of a
 * script and answers in the service's format, whole or as a stream of events. `answer` sorts
 * requests by path and hands scripted replies to `sendReply`, which builds on `streamBlocks` or
 * `wholeMessage`. The script is a queue, so steps go to requests in the order in which their
 * bodies have been read. Recorded requests, steps and model pages belong to one endpoint; the
 * counter for ids is shared by the process.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';

/** One piece of an answer, streamed in the order given. */
export type ReplyBlock =
  | { text: string | string[] /** Pause before each piece. */; delayMs?: number }
  | { thinking: string }
  | { tool: string; input: unknown; id?: string };

/** What the endpoint does with one request for a message. */
export type ModelStep =
  | { reply: ReplyBlock[]; usage?: Partial<ModelUsage> }
  | { status: number; errorType?: string; message: string; headers?: Record<string, string> }
  /** Streams the blocks and then drops the connection. */
  | { cut: ReplyBlock[] }
  /** Keeps the request open until the client gives up or the endpoint closes. */
  | { hang: true };

/**
 * Token counts as reported to the client. They are not computed from the text: what a step leaves
 * out gets a fixed default.
 */
export interface ModelUsage {
  input_tokens: number;
  output_tokens: number;
  cache_read_input_tokens: number;
  cache_creation_input_tokens: number;
}

export interface RecordedRequest {
  method: string;
  /** Path with its query. */
  path: string;
  headers: Record<string, string>;
  /** The parsed JSON body, or null. */
  body: ModelRequestBody | null;
}

/** The fields of a message request that tests look at; everything else is kept as sent. */
export interface ModelRequestBody {
  model?: string;
  system?: unknown;
  messages?: { role: string; content: unknown }[];
  tools?: { name: string }[];
  /**
   * Decides the form of a reply: events when true, else one JSON body.
   */
  stream?: boolean;
  [field: string]: unknown;
}

export interface ModelInfo {
  id: string;
  display_name?: string;
}

export interface ModelEndpoint {
  url: string;
  /** Every request in order of arrival, whatever its path. */
  requests: RecordedRequest[];
  /** The requests that took a step of the script. */
  turns: () => RecordedRequest[];
  /** Adds steps to the end of the script. */
  script: (...steps: (ModelStep | ((request: ModelRequestBody) => ModelStep))[]) => void;
  /** Pages that `/v1/models` gives, one page a list. */
  models: ModelInfo[][];
  /**
   * Settles once open connections are gone too, including those of a `hang` step.
   */
  close: () => Promise<void>;
}

/**
 * An HTTP server on loopback that speaks the Anthropic Messages API and answers from a script. A request beyond the
 * script fails with a 400 that says so. Requests without tools, which the agent executable makes on its own account,
 * get a short answer and take no step, unless `everyRequest` is set.
 */
export async function startModelEndpoint(options: { everyRequest?: boolean } = {}): Promise<ModelEndpoint> {
  const requests: RecordedRequest[] = [];
  const turns: RecordedRequest[] = [];
  // Taken from the front. A function is called when its request arrives, so it can build its step
  // from what was sent.
  const steps: (ModelStep | ((request: ModelRequestBody) => ModelStep))[] = [];
  const models: ModelInfo[][] = [[{ id: 'claude-opus-4-8', display_name: 'Claude Opus 4.8' }]];

  const server = createServer((request, response) => {
    answer(request, response).catch((error: unknown) => {
      // Once headers are out, as in the middle of a stream, the status can no longer change, and
      // dropping the connection is the one sign of failure left. Errors land here from a body that
      // is not JSON or from a step function that throws.
      if (!response.headersSent) sendError(response, 500, 'api_error', String(error));
      response.destroy();
    });
  });

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const text = await readBody(request);
    const path = request.url ?? '/';
    const recorded: RecordedRequest = {
      method: request.method ?? 'GET',
      path,
      headers: flatHeaders(request),
      body: text ? (JSON.parse(text) as ModelRequestBody) : null,
    };
    // Recorded before any routing, so requests for unknown paths are kept as well.
    requests.push(recorded);

    // The base is there only because `URL` needs one for a bare path. Comparing `pathname` lets
    // "/v1/messages?beta=true" match too.
    const url = new URL(path, 'http://loopback');
    if (url.pathname === '/v1/models') return sendModels(response, url, models, recorded.method === 'HEAD');
    if (url.pathname === '/v1/messages/count_tokens') return sendJson(response, 200, { input_tokens: 1 });
    if (url.pathname !== '/v1/messages' || !recorded.body) return sendError(response, 404, 'not_found_error', path);

    const body = recorded.body;
    // An empty list of tools counts as none. Such a request stays out of `turns` but is in
    // `requests`.
    if (!options.everyRequest && !body.tools?.length) {
      return sendReply(response, body, [{ text: 'ok' }], {});
    }
    // Noted before the step is taken, so a request that finds the script used up is listed as
    // well.
    turns.push(recorded);
    const next = steps.shift();
    const step = typeof next === 'function' ? next(body) : next;
    if (!step) return sendError(response, 400, 'invalid_request_error', 'The script of the test has no step left');
    // Nothing is written or ended, which leaves the client waiting.
    if ('hang' in step) return;
    if ('status' in step) {
      return sendError(response, step.status, step.errorType ?? 'api_error', step.message, step.headers);
    }
    if ('cut' in step) {
      // The blocks themselves are complete; what the client misses is `message_delta` with the
      // stop reason and `message_stop`.
      await streamBlocks(response, body, step.cut, {});
      response.destroy();
      return;
    }
    await sendReply(response, body, step.reply, step.usage ?? {});
  }

  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return {
    url: `http://127.0.0.1:${port}`,
    requests,
    // A copy, so a list taken earlier does not grow with later requests, unlike `requests`.
    turns: () => [...turns],
    script: (...more) => void steps.push(...more),
    models,
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        // `close` takes no new connections but waits for the open ones, so without this line a
        // hanging request would hold it up.
        server.closeAllConnections();
      }),
  };
}

async function sendReply(
  response: ServerResponse,
  request: ModelRequestBody,
  blocks: ReplyBlock[],
  usage: Partial<ModelUsage>,
): Promise<void> {
  if (!request.stream) return sendJson(response, 200, wholeMessage(request, blocks, usage));
  await streamBlocks(response, request, blocks, usage);
  // The stop reason follows the blocks, as `message_start` carries null in its place. Ten output
  // tokens are also the default in `wholeMessage`.
  sendEvent(response, 'message_delta', {
    delta: { stop_reason: stopReason(blocks), stop_sequence: null },
    usage: { output_tokens: usage.output_tokens ?? 10 },
  });
  sendEvent(response, 'message_stop', {});
  response.end();
}

async function streamBlocks(
  response: ServerResponse,
  request: ModelRequestBody,
  blocks: ReplyBlock[],
  usage: Partial<ModelUsage>,
): Promise<void> {
  response.writeHead(200, { 'content-type': 'text/event-stream', 'request-id': newId('req') });
  // Opens with an empty message. The null has to override the "end_turn" that `wholeMessage`
  // derives from an empty list of blocks.
  sendEvent(response, 'message_start', {
    message: { ...wholeMessage(request, [], usage), stop_reason: null },
  });
  for (const [index, block] of blocks.entries()) {
    sendEvent(response, 'content_block_start', { index, content_block: emptyBlock(block) });
    for (const delta of deltasOf(block)) {
      // Waits before each piece, the first included: two pieces with a `delayMs` of 20 take at
      // least 40 ms.
      if ('text' in block && block.delayMs) await wait(block.delayMs);
      sendEvent(response, 'content_block_delta', { index, delta });
    }
    sendEvent(response, 'content_block_stop', { index });
  }
}

/**
 * A block starts without its content, which the deltas then bring; only a tool call's id and name
 * are given at once.
 */
function emptyBlock(block: ReplyBlock): object {
  if ('text' in block) return { type: 'text', text: '' };
  if ('thinking' in block) return { type: 'thinking', thinking: '', signature: '' };
  return { type: 'tool_use', id: block.id ?? newId('toolu'), name: block.tool, input: {} };
}

function deltasOf(block: ReplyBlock): object[] {
  // Wrapping and flattening treats a string as a list of one: 'Done.' gives one delta, ['Let me ',
  // 'look.'] gives two.
  if ('text' in block) return [block.text].flat().map((text) => ({ type: 'text_delta', text }));
  if ('thinking' in block) {
    return [
      { type: 'thinking_delta', thinking: block.thinking },
      { type: 'signature_delta', signature: 'c2lnbmVk' },
    ];
  }
  // The input travels as JSON text, here in a single piece that the client parses after the block
  // ends.
  return [{ type: 'input_json_delta', partial_json: JSON.stringify(block.input) }];
}

/**
 * Builds the body of an unstreamed answer and the frame of `message_start`. Given usage lies over
 * the defaults: `{ output_tokens: 3 }` reports 100 input tokens, 3 output tokens and no cache
 * tokens.
 */
function wholeMessage(request: ModelRequestBody, blocks: ReplyBlock[], usage: Partial<ModelUsage>): object {
  return {
    id: newId('msg'),
    type: 'message',
    role: 'assistant',
    model: request.model,
    content: blocks.map((block) => {
      if ('text' in block) return { type: 'text', text: [block.text].flat().join('') };
      if ('thinking' in block) return { type: 'thinking', thinking: block.thinking, signature: 'c2lnbmVk' };
      return { type: 'tool_use', id: block.id ?? newId('toolu'), name: block.tool, input: block.input };
    }),
    stop_reason: stopReason(blocks),
    stop_sequence: null,
    usage: {
      input_tokens: 100,
      output_tokens: 10,
      cache_read_input_tokens: 0,
      cache_creation_input_tokens: 0,
      ...usage,
    },
  };
}

function stopReason(blocks: ReplyBlock[]): string {
  // One tool block anywhere is enough for "tool_use", which tells the client to run it and send
  // the result.
  return blocks.some((block) => 'tool' in block) ? 'tool_use' : 'end_turn';
}

/** Answers `/v1/models` page by page; `after_id` names the last model of the page before. */
function sendModels(response: ServerResponse, url: URL, pages: ModelInfo[][], headOnly: boolean): void {
  const after = url.searchParams.get('after_id');
  // With pages [a, b] and [c], `after_id=b` finds page 0 and gives page 1, where `has_more` is
  // false. An unknown id gives -1 + 1 = 0, the first page; the last id of the last page leads past
  // the end, to an empty page.
  const index = after ? pages.findIndex((page) => page.at(-1)?.id === after) + 1 : 0;
  const page = pages[index] ?? [];
  const body = {
    data: page.map((model) => ({ type: 'model', created_at: '2026-01-01T00:00:00Z', ...model })),
    has_more: index < pages.length - 1,
    first_id: page[0]?.id ?? null,
    last_id: page.at(-1)?.id ?? null,
  };
  if (headOnly) response.writeHead(200).end();
  else sendJson(response, 200, body);
}

function sendJson(response: ServerResponse, status: number, body: object, headers: Record<string, string> = {}): void {
  // Headers of the caller come last and can replace the content type.
  response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(body));
}

function sendError(
  response: ServerResponse,
  status: number,
  type: string,
  message: string,
  headers?: Record<string, string>,
): void {
  sendJson(response, status, { type: 'error', error: { type, message } }, headers);
}

function sendEvent(response: ServerResponse, type: string, data: object): void {
  // The type stands both in the event line and in the data, and the empty line ends the event.
  response.write(`event: ${type}\ndata: ${JSON.stringify({ type, ...data })}\n\n`);
}

/**
 * Shared by all endpoints of the process, so ids do not repeat among them: "msg_test1", then
 * "toolu_test2".
 */
let counter = 0;
function newId(prefix: string): string {
  counter += 1;
  return `${prefix}_test${counter}`;
}

function flatHeaders(request: IncomingMessage): Record<string, string> {
  // A header that Node gives as a list becomes one string joined by commas.
  return Object.fromEntries(Object.entries(request.headers).map(([name, value]) => [name, String(value)]));
}

async function readBody(request: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk as Buffer);
  // Decoded only when joined, as a character of several bytes may be split between two chunks.
  return Buffer.concat(chunks).toString('utf8');
}
