import { readdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { Options } from '@anthropic-ai/claude-agent-sdk';
import { clearClaudeBedrockRoutingEnvVars } from '../config/claude-auth-env.ts';
import { atomicWriteConfigFile } from '../config/config-write.ts';
import { getQuenlowAnthropicCompatProfile } from '../config/llm-connections.ts';
import { resolveQuenlowHome, scrubQuenlowProductionEnvironment } from '../config/paths.ts';
import { getGitBashPath, getProxyEnvVars } from '../config/settings.ts';
import { createLogger } from '../utils/debug.ts';
import { hasErrorCode, messageOf } from '../utils/errors.ts';
import { safeJsonParse, stripBom } from '../utils/files.ts';
import { getBundledAssetsDir } from '../utils/paths.ts';
import { waitBlocking } from '../utils/waiting.ts';
import { resolveClaudeBinaryPath } from './backend/runtime-paths.ts';
import { guardShellEnvironment } from './bash-validator/shell-environment.ts';

type Environment = Record<string, string | undefined>;

const BOM = '\uFEFF';

/** Another program may be writing the file: it is whole again after this. */
const SECOND_LOOK_MS = 100;

const log = createLogger('options');

let configChecked = false;

/** What every run of the agent's executable starts with. */
export function getDefaultOptions(overrides: Environment = {}) {
  if (!configChecked) {
    configChecked = true;
    repairClaudeConfig();
  }
  const executable = resolveClaudeBinaryPath();
  return {
    env: buildClaudeSubprocessEnv(overrides),
    ...(executable && { pathToClaudeCodeExecutable: executable }),
    // A folder that the executable runs in must not bring hooks, servers and programs of its own.
    settingSources: [],
    settings: {
      // Whom a commit names is the user's choice, and told in the system prompt.
      attribution: false,
      // What is to be remembered stands in the application's project memory, where the user sees it.
      autoMemoryEnabled: false,
      // What other sessions of this machine send would reach the model among the user's own words.
      crossSessionInbound: 'refuse',
      // Sources, skills and plugins come from the application, not from the account at the provider.
      disableClaudeAiConnectors: true,
      syncClaudeAiSkills: false,
      syncClaudeAiPlugins: false,
    },
    settingsDelivery: 'initialize',
  } satisfies Options;
}

/** For a single answer without tools. */
export function getTextCompletionOptions(overrides?: Environment) {
  return {
    ...getDefaultOptions(overrides),
    tools: [],
    permissionMode: 'default',
    // The text may come from anywhere, and a slash at its beginning would start a command.
    verbatimPrompts: true,
    // Without one the executable asks the model for a title of its own.
    title: 'Question',
  } satisfies Options;
}

/** The next run checks the executable's own configuration file again. */
export function resetClaudeConfigCheck(): void {
  configChecked = false;
}

function buildClaudeSubprocessEnv(overrides: Environment): Environment {
  const env: Environment = { ...process.env, ...getProxyEnvVars(), ...overrides };
  env.ORVIK_DEBUG = process.argv.includes('--debug') || process.env.ORVIK_DEBUG === '1' ? '1' : '0';
  env.CLAUDE_CODE_ENABLE_TODO_TOOLS ??= '1';
  // Else the executable keeps to-dos as single tasks, and windows show the list that `TodoWrite` brings as a whole.
  env.CLAUDE_CODE_ENABLE_TASKS ??= '0';
  // The executable would add each file that a text names with "@", unchecked and whoever wrote the text.
  env.CLAUDE_CODE_DISABLE_FILE_MENTIONS = '1';
  if (getQuenlowAnthropicCompatProfile(env.ANTHROPIC_BASE_URL)?.disableClaudeCodeNonessentialTraffic) {
    env.CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC ??= '1';
  }
  const gitBash = process.platform === 'win32' && !env.CLAUDE_CODE_GIT_BASH_PATH && getGitBashPath()?.trim();
  if (gitBash) env.CLAUDE_CODE_GIT_BASH_PATH = gitBash;
  // The executable reads this file before each command of its shell tools.
  const scripts = getBundledAssetsDir('scripts');
  if (scripts) env.CLAUDE_ENV_FILE ??= join(scripts, 'agent-shell.sh');
  guardShellEnvironment(env);
  clearClaudeBedrockRoutingEnvVars(env);
  scrubQuenlowProductionEnvironment(env);
  // With it a shell command of the agent could answer the agent's own permission requests.
  delete env.ORVIK_SERVER_TOKEN;
  return env;
}

/**
 * The executable refuses to start over a broken `.claude.json`. The file belongs to the user's own installation of
 * the program, so nothing in it is given up that can still be read.
 */
function repairClaudeConfig(): void {
  const file = join(resolveQuenlowHome(), '.claude.json');
  try {
    let text = readIfExists(file);
    if (text !== undefined && !isJson(text)) {
      waitBlocking(SECOND_LOOK_MS);
      text = readIfExists(file);
    }
    if (text === undefined || !isJson(text)) {
      restoreClaudeConfig(file, text);
      return;
    }
    if (text.startsWith(BOM)) write(file, stripBom(text));
    for (const copy of listCopies(file)) rmSync(copy, { force: true });
  } catch (error) {
    log.warn('Could not check ~/.claude.json:', messageOf(error));
  }
}

function restoreClaudeConfig(file: string, damaged: string | undefined): void {
  const copy = listCopies(file)
    .map((path) => readIfExists(path) ?? '')
    .find(isJson);
  if (damaged?.replace(BOM, '').trim()) renameSync(file, `${file}.unreadable-${Date.now()}`);
  write(file, copy === undefined ? '{}' : stripBom(copy));
  log.warn(`~/.claude.json was missing or unreadable; ${copy === undefined ? 'started a new one' : 'restored a copy'}`);
}

/** Copies that the program made itself, the backup first. */
function listCopies(file: string): string[] {
  const name = basename(file);
  return readdirSync(dirname(file))
    .filter((entry) => entry === `${name}.backup` || entry.startsWith(`${name}.corrupted.`))
    .sort()
    .map((entry) => join(dirname(file), entry));
}

function write(file: string, text: string): void {
  try {
    atomicWriteConfigFile(file, text);
  } catch (error) {
    if (!hasErrorCode(error, 'EBUSY') && !hasErrorCode(error, 'EPERM')) throw error;
    waitBlocking(SECOND_LOOK_MS);
    atomicWriteConfigFile(file, text);
  }
}

function readIfExists(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8');
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}

function isJson(text: string): boolean {
  try {
    safeJsonParse(text);
    return true;
  } catch {
    return false;
  }
}
