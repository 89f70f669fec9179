/*
 * Drives the shared agent base class through a scripted backend, with real files in a fresh
 * temporary folder for each test. A test gives the agent a script of events, runs a turn with chat
 * and compares the events that come out with the messages and abort reasons that the agent
 * recorded. Tests that need skills or sources replace entries of the ports object before they
 * build the agent. To look at state in mid-turn, a test steps the generator by hand with next and
 * closes it with return.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { createAbsentPorts, type Ports } from '../ports/ports.ts';
import type { LoadedSkill } from '../ports/skills.ts';
import type { LoadedSource } from '../ports/sources.ts';
import type { AgentEvent, ToolResultEvent } from './backend/events.ts';
import type { AbortReason, BackendConfig, ChatOptions, LLMQueryResult } from './backend/types.ts';
import { BaseAgent } from './base-agent.ts';
import { initBashParser } from './bash-validator/parser.ts';
import { runPreToolUseChecks } from './core/pre-tool-use.ts';
import { SourceActivationDrainController } from './core/source-activation-drain.ts';

/**
 * Gets the agent itself, so that a script can call back into it in mid-turn, to note a restart or
 * to retry.
 */
type Script = (agent: ScriptedAgent, message: string, options: ChatOptions) => AsyncIterable<AgentEvent>;

/** Runs scripted turns the way both backends run theirs. */
class ScriptedAgent extends BaseAgent {
  protected override readonly backendName = 'Scripted';
  /**
   * Filled by chatImpl, so it holds the text after the base class has put its context around it,
   * and one entry more for a retry.
   */
  readonly messages: string[] = [];
  readonly aborts: (AbortReason | undefined)[] = [];
  /**
   * Read at each call of runMiniCompletion, so a test can swap it after the agent is built.
   */
  completion: () => Promise<string | null> = async () => null;
  script: Script;

  constructor(config: BackendConfig, script: Script = answer) {
    super(config, 'default-model');
    this.script = script;
  }

  /**
   * Passes the script's events on until a restart is due at the end of a tool batch. Then it
   * yields the activation event, notes the abort and returns, which leaves the rest of the script
   * unread.
   */
  protected override async *chatImpl(message: string, _attachments: unknown, options: ChatOptions) {
    this.messages.push(message);
    const drain = new SourceActivationDrainController('batch-boundary');
    for await (const event of this.script(this, message, options)) {
      // The controller gets a callback, not the value, because asking for the pending restart also
      // clears it.
      drain.observe(event, () => this.consumePendingSourceActivationRestart());
      yield event;
      // The id 'last' marks the end of a batch here. Results with other ids pass through without
      // ending the turn, even with a restart pending.
      const activated = event.type === 'tool_result' && event.toolUseId === 'last' && drain.shouldFireAtBoundary();
      if (activated) {
        yield activated;
        this.forceAbort('source_activated');
        return;
      }
    }
  }

  /** What the model is told when it calls the tool. */
  callTool(toolName: string): string {
    // The managers are the agent's own, so what one check records is still there at the next: a
    // first call can be refused and the same call can then run.
    const check = runPreToolUseChecks({
      toolName,
      input: {},
      sessionId: this.hostSessionId,
      permissionMode: this.getPermissionMode(),
      workspaceRootPath: this.config.workspace.rootPath,
      workspaceId: 'w',
      activeSourceSlugs: ['s'],
      allSourceSlugs: ['s'],
      hasSourceActivation: false,
      permissionManager: this.permissionManager,
      prerequisiteManager: this.prerequisiteManager,
      ports: this.config.ports,
    });
    return check.type === 'block' ? check.reason : 'runs';
  }

  /**
   * Goes back in through chat, where isRetry hands the message to chatImpl as it stands, with no
   * skills looked up and no context added.
   */
  retry(message: string): AsyncIterable<AgentEvent> {
    return this.chat(message, undefined, { isRetry: true });
  }
  compact(): void {
    this.resetPrerequisiteState();
  }
  loseConversation(): void {
    this.clearSessionForRecovery();
  }
  override async abort(): Promise<void> {}
  /**
   * Only records the reason. Nothing is stopped by it, so chatImpl has to return by itself
   * afterwards.
   */
  override forceAbort(reason?: AbortReason): void {
    this.aborts.push(reason);
  }
  override isProcessing(): boolean {
    return false;
  }
  override respondToPermission(): void {}
  override runMiniCompletion(): Promise<string | null> {
    return this.completion();
  }
  override async queryLlm(): Promise<LLMQueryResult> {
    return { text: '' };
  }
}

/**
 * The text_complete event counts as an answer of the model, so a turn with this script uses up a
 * branch seed and a summary.
 */
async function* answer(): AsyncGenerator<AgentEvent> {
  yield { type: 'text_complete', text: 'ok', isIntermediate: false };
  yield { type: 'complete' };
}

async function collect(events: AsyncIterable<AgentEvent>): Promise<AgentEvent[]> {
  const collected: AgentEvent[] = [];
  for await (const event of events) collected.push(event);
  return collected;
}

const result = (toolUseId: string): ToolResultEvent => ({ type: 'tool_result', toolUseId, result: '', isError: false });

let rootPath: string;
let ports: Ports;

beforeAll(initBashParser);
// Files and replaced ports must not leak from one test into another, so both are made anew.
beforeEach(() => {
  rootPath = mkdtempSync(join(tmpdir(), 'agent-'));
  ports = createAbsentPorts();
});

/**
 * The overrides come last and win. With no session given, the agent makes up an id and works in
 * the workspace's root.
 */
function configOf(config: Partial<BackendConfig> = {}): BackendConfig {
  const workspace = { id: 'w', name: 'W', slug: 'w', rootPath, createdAt: 0 };
  return { workspace, ports, skipConfigWatcher: true, ...config };
}

/**
 * The layer shows in the folder and in the name, as in 'user b', so an expectation can tell which
 * of two skills with the same slug was taken. Without hasFile the folder exists but holds no
 * SKILL.md.
 */
function addSkill(slug: string, layer: 'user' | 'built-in', hasFile = true): LoadedSkill {
  const path = join(rootPath, layer, slug);
  mkdirSync(path, { recursive: true });
  if (hasFile) writeFileSync(join(path, 'SKILL.md'), 'x');
  const metadata = { name: `${layer} ${slug}`, description: '' };
  return { slug, metadata, content: '', path, source: 'workspace' };
}

test('a message that names an unknown skill never reaches the model', async () => {
  const agent = new ScriptedAgent(configOf());
  expect(await collect(agent.chat('[skill:nope] hi'))).toEqual([
    { type: 'error', message: 'Skill(s) not found: nope' },
    { type: 'complete' },
  ]);
  // The refusal comes before chatImpl is called, so nothing was recorded.
  expect(agent.messages).toEqual([]);
});

test('mentioned skills are read first, the built-in ones only where they are meant', async () => {
  const user = [addSkill('b', 'user'), addSkill('a', 'user'), addSkill('empty', 'user', false)];
  const builtIn = [addSkill('a', 'built-in')];
  ports.skills = { ...ports.skills, loadAllSkills: () => user, loadBundledPluginSkills: () => builtIn };
  const agent = new ScriptedAgent(configOf());
  // Picks the paths out of the directive's lines in the latest message. The m flag lets ^ match at
  // the start of each line.
  const paths = () => [...(agent.messages.at(-1) ?? '').matchAll(/^- (.*) \(skill:/gm)].map((match) => match[1]);

  await collect(agent.chat('[skill:b] and [skill:a] please'));
  // The slug a exists in both layers, and the plain mention takes the user's.
  expect(paths()).toEqual([join(rootPath, 'user/b/SKILL.md'), join(rootPath, 'user/a/SKILL.md')]);
  expect(agent.messages[0]).toContain('[Mentioned skill: user b (slug: b)] and');
  expect(agent.callTool('Glob')).toContain('You must read the skill instruction files before proceeding.');

  await collect(agent.chat('[skill:quenlow-bundled:a] [skill:a]'));
  // Both mentions have the slug a, so a single path comes out, here that of the built-in skill.
  expect(paths()).toEqual([join(rootPath, 'built-in/a/SKILL.md')]);

  await collect(agent.chat('[skill:empty] [skill:quenlow-bundled:b]'));
  // Neither mention yields a file to read, so no directive precedes the text. They are no error
  // either: the turn runs, and b, which the built-in layer lacks, is named by its slug.
  expect(agent.messages.at(-1)).toBe('[Mentioned skill: user empty (slug: empty)] [Mentioned skill: b (slug: b)]');
});

test('branch seed and summary stay until the model has answered with them', async () => {
  // Thirty messages, m0 to m29. The prompt is expected to keep the last 24, so m6 is the oldest in
  // it and m5 is gone.
  let seed = Array.from({ length: 30 }, (_, index) => ({ type: 'user' as const, content: `m${index}.` }));
  let summary: string | undefined = 'the summary';
  const agent = new ScriptedAgent(
    configOf({
      // The getters read the variables when they are called, so what the two mark callbacks change
      // shows in the next turn.
      getBranchSeedMessages: () => seed,
      markBranchSeedApplied: () => {
        seed = [];
      },
      getTransferredSessionSummary: () => summary,
      markTransferredSessionSummaryApplied: () => {
        summary = undefined;
      },
    }),
    async function* fail() {
      // An error and a complete event do not count as an answer, so the seed and the summary are
      // kept for the second turn.
      yield { type: 'error', message: 'offline' };
      yield { type: 'complete' };
    },
  );
  await collect(agent.chat('one'));
  // The first pass retries with the same message and the second one answers. That answer travels
  // out through the outer chat as well, and there it marks the seed and the summary as applied.
  agent.script = async function* retryOnce(running, message, options) {
    if (options.isRetry) yield* answer();
    else yield* running.retry(message);
  };
  await collect(agent.chat('two', undefined, { turnContext: 'hint' }));
  await collect(agent.chat('three'));

  // Turn one records one message, and turn two records two because of its retry. The fourth is
  // thus the first of turn three.
  const [first, second, repeated, third] = agent.messages;
  expect(first).toMatch(/^<branch_seed_context>.*m6\..*m29\..*<\/branch_seed_context>\n\n<session_transfer_summary>/s);
  expect(first).not.toContain('m5.');
  expect(second).toMatch(/the summary.*\n\ntwo\n\nhint$/s);
  expect(repeated).toBe(second);
  expect(third).toBe('three');
});

test('the text of the running turn is known as long as it runs', async () => {
  const agent = new ScriptedAgent(configOf());
  const turn = agent.chat('  one ', undefined, { turnContext: 'hint' });
  // A generator runs nothing before its first next, so until then no turn is known.
  await turn.next();
  expect(agent.getCurrentTurnUserMessage()).toBe('one');
  const next = agent.chat('two');
  await next.next();
  // The older turn ends while the newer one is open, and must not wipe out the newer one's text.
  await turn.return();
  expect(agent.getCurrentTurnUserMessage()).toBe('two');
  await next.return();
  expect(agent.getCurrentTurnUserMessage()).toBeUndefined();
});

test('a source activated in mid-turn ends the turn after the whole batch', async () => {
  const agent = new ScriptedAgent(configOf(), async function* activate(running) {
    running.setPendingSourceActivationRestart({ sourceSlug: 'a', userMessage: 'hi' });
    // Comes second and is ignored, so the event below names the source a.
    running.setPendingSourceActivationRestart({ sourceSlug: 'b', userMessage: 'hi' });
    yield result('1');
    yield result('2');
    yield result('last');
    yield { type: 'complete' };
  });
  expect(await collect(agent.chat('hi'))).toEqual([
    result('1'),
    result('2'),
    result('last'),
    { type: 'source_activated', sourceSlug: 'a', originalMessage: 'hi' },
  ]);
  expect(agent.aborts).toEqual(['source_activated']);
});

test('a turn stopped before the activation took effect leaves nothing to the next one', async () => {
  const agent = new ScriptedAgent(configOf(), async function* activate(running) {
    yield { type: 'text_delta', text: 'x' };
    running.setPendingSourceActivationRestart({ sourceSlug: 'a', userMessage: 'A' });
    yield { type: 'text_delta', text: 'y' };
  });
  const stopped = agent.chat('A');
  await stopped.next();
  // The first next stopped before the restart was set. This one runs past that line to the second
  // delta.
  await stopped.next();
  await stopped.return();

  agent.script = async function* callTool() {
    yield result('last');
    yield { type: 'complete' };
  };
  // A restart left over from the stopped turn would show here as a source_activated event in place
  // of complete.
  expect(await collect(agent.chat('B'))).toEqual([result('last'), { type: 'complete' }]);
});

test('a source tool is refused until its guide was named, and once more after a compaction', () => {
  const guide = join(rootPath, 'sources', 's', 'guide.md');
  mkdirSync(join(guide, '..'), { recursive: true });
  writeFileSync(guide, 'x');
  const agent = new ScriptedAgent(configOf());
  // With this mode a refusal comes from the unread guide and not from the permission mode.
  agent.setPermissionMode('allow-all');
  const refusal = `You must read the source guide before using this tool. Read ${guide} first (Read tool or \`cat\` in Bash), then retry.`;
  // The calls run from left to right. Being told of the guide once is enough for the second call
  // to pass, though nothing has read the file.
  expect([agent.callTool('mcp__s__list'), agent.callTool('mcp__s__list')]).toEqual([refusal, 'runs']);
  agent.compact();
  expect([agent.callTool('mcp__s__list'), agent.callTool('mcp__s__list')]).toEqual([refusal, 'runs']);
});

test('a lost conversation must read the skills of the running turn again', async () => {
  const skill = addSkill('a', 'user');
  ports.skills = { ...ports.skills, loadAllSkills: () => [skill] };
  const agent = new ScriptedAgent(configOf());
  agent.setPermissionMode('allow-all');
  const turn = agent.chat('[skill:a]');
  await turn.next();
  expect([agent.callTool('Glob'), agent.callTool('Glob')]).toEqual([expect.stringContaining('SKILL.md'), 'runs']);
  // The skill paths are kept with the running turn, so the turn must still be open here for them
  // to be asked for again.
  agent.loseConversation();
  expect(agent.callTool('Glob')).toContain('SKILL.md');
  await turn.return();
});

test('sources that fail to connect are named, and count as switched on all the same', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const agent = new ScriptedAgent(configOf({ mcpPool: ports.sources.createPool({}) }));
  // Points to the local machine at a port where no server is expected, so connecting fails without
  // a network.
  const server = { type: 'http' as const, url: 'http://127.0.0.1:1' };
  await agent.setSourceServers({ a: server, b: server }, {}, ['a', 'b', 'c']);
  expect(warn.mock.calls).toEqual([
    ['[Scripted] 2 source(s) failed to connect and will be unavailable this session: a, b'],
  ]);
  // The source c has no server at all and still counts, because the intended slugs are what is
  // returned.
  expect(agent.getActiveSourceSlugs()).toEqual(['a', 'b', 'c']);
  warn.mockRestore();
});

test('the agent starts sessions only with a valid request', async () => {
  const source: LoadedSource = {
    config: { id: 's', slug: 's', name: 'S', type: 'mcp', provider: 'p', enabled: true },
    guide: null,
    folderPath: '',
    workspaceRootPath: rootPath,
    workspaceId: 'w',
  };
  ports.sources = { ...ports.sources, loadAllSources: () => [source] };
  const agent = new ScriptedAgent(configOf());
  // The source is enabled in its config but was never switched on in this agent, hence false. Help
  // needs neither a prompt nor a callback.
  expect(await agent.preExecuteSpawnSession({ help: true, prompt: '' })).toMatchObject({
    sources: [{ slug: 's', name: 'S', type: 'mcp', enabled: false }],
    defaults: { permissionMode: 'ask' },
  });
  await expect(agent.preExecuteSpawnSession({ prompt: ' ' })).rejects.toThrow('prompt is required');
  await expect(agent.preExecuteSpawnSession({ prompt: 'x' })).rejects.toThrow('not available in this context');

  const spawn = vi.fn(async () => ({ sessionId: 'n', name: 'n', status: 'started' as const }));
  agent.onSpawnSession = spawn;
  await expect(agent.preExecuteSpawnSession({ prompt: 'x', permissionMode: 'root' })).rejects.toThrow('permissionMode');
  // A working directory that is not a string is dropped without an error, while the rejected mode
  // above never reached the callback.
  await agent.preExecuteSpawnSession({ prompt: 'x', workingDirectory: 5, model: 'm' });
  expect(spawn.mock.calls).toEqual([[{ prompt: 'x', model: 'm' }]]);
});

test('a title that the model fails to give is none', async () => {
  const agent = new ScriptedAgent(configOf());
  agent.completion = async () => {
    throw new Error('offline');
  };
  expect(await agent.generateTitle('hi')).toBeNull();
  // The label before the title is cut off.
  agent.completion = async () => 'Title: Offline work';
  expect(await agent.regenerateTitle(['hi'], 'ok')).toBe('Offline work');
});

test('an agent without a session works in its workspace', () => {
  const agent = new ScriptedAgent(configOf());
  expect(agent.getSessionId()).toMatch(/^agent-\d+$/);
  agent.setSessionId('s');
  expect(agent.getSessionStoragePath()).toBe(join(rootPath, 'sessions', 's'));
  // An empty id counts as none and is replaced by a new one.
  agent.setSessionId('');
  expect(agent.getSessionId()).toMatch(/^agent-\d+$/);
  expect([agent.redirect('x'), agent.aborts]).toEqual([false, ['redirect']]);
});
