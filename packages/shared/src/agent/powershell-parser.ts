import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { debug } from '../utils/debug.ts';
import { messageOf } from '../utils/errors.ts';

/** A node as the parser script prints it: more fields by kind, each possibly holding further nodes. */
export interface SyntaxNode {
  Type: string;
  Text?: string;
  [field: string]: unknown;
}

interface ParserResult {
  success: boolean;
  ast?: SyntaxNode;
  parseErrors?: { Message: string }[];
  error?: string;
}

const PROBE_TIMEOUT_MS = 5000;
const PARSE_TIMEOUT_MS = 10_000;
const MAX_OUTPUT_BYTES = 10 * 1024 * 1024;

let validatorRoot: string | undefined;
/** The program that passed the probe; null when none did. */
let program: string | null | undefined;

/** Names the folder that holds `powershell-parser.ps1`; the host calls it once at start-up. */
export function setPowerShellValidatorRoot(folder: string): void {
  validatorRoot = folder;
  debug('[PowerShellValidator] Root set to:', folder);
}

/** Probes once per process, for up to 5 s per candidate. */
export function isPowerShellAvailable(): boolean {
  if (program !== undefined) return program !== null;
  const candidates = ['pwsh', 'powershell'];
  if (process.platform === 'win32') {
    const system = process.env.SystemRoot ?? process.env.SYSTEMROOT ?? 'C:\\Windows';
    candidates.push(join(system, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe'));
  }
  program =
    candidates.find((candidate) => {
      // Through the command shell, which also finds the .cmd shims of Windows package managers.
      const probe = spawnSync(`"${candidate}" -NoProfile -NonInteractive -Command "exit 0"`, {
        shell: true,
        stdio: ['ignore', 'pipe', 'pipe'],
        encoding: 'utf8',
        timeout: PROBE_TIMEOUT_MS,
      });
      return probe.status === 0;
    }) ?? null;
  if (program) debug('[PowerShellValidator] Found PowerShell:', program);
  else debug('[PowerShellValidator] PowerShell not available');
  return program !== null;
}

/** Never throws: what went wrong is part of the result. */
export function parsePowerShell(command: string): ParserResult {
  if (!program) return { success: false, error: 'PowerShell not available' };
  try {
    return runParser(program, command);
  } catch (error) {
    return { success: false, error: `PowerShell execution failed: ${messageOf(error)}` };
  }
}

function runParser(powerShell: string, command: string): ParserResult {
  if (!validatorRoot) {
    throw new Error('PowerShell validator root not set. Call setPowerShellValidatorRoot() at startup.');
  }
  const script = join(validatorRoot, 'powershell-parser.ps1');
  const policy = process.platform === 'win32' ? ['-ExecutionPolicy', 'Bypass'] : [];
  const args = ['-NoProfile', '-NonInteractive', ...policy, '-File', script, '-Command', command];
  const child = spawnSync(powerShell, args, {
    stdio: ['ignore', 'pipe', 'pipe'],
    encoding: 'utf8',
    timeout: PARSE_TIMEOUT_MS,
    maxBuffer: MAX_OUTPUT_BYTES,
  });
  if (child.error) return { success: false, error: `Failed to spawn PowerShell: ${child.error.message}` };
  if (child.status !== 0 && !child.stdout) {
    return { success: false, error: child.stderr || `PowerShell exited with code ${child.status}` };
  }
  try {
    return JSON.parse(child.stdout);
  } catch (error) {
    return { success: false, error: `Failed to parse PowerShell output: ${messageOf(error)}` };
  }
}

/** The tree of a command without syntax errors, or why there is none. */
export function parsePowerShellCleanly(command: string, fallback: string): { ast: SyntaxNode } | { error: string } {
  const { success, ast, parseErrors, error } = parsePowerShell(command);
  if (!success || !ast) return { error: error || fallback };
  if (parseErrors?.length) return { error: parseErrors.map(({ Message }) => Message).join('; ') };
  return { ast };
}

function isNode(value: unknown): value is SyntaxNode {
  return typeof value === 'object' && value !== null && 'Type' in value && typeof value.Type === 'string';
}

/** The nodes that a field holds. */
export function nodesIn(value: unknown): SyntaxNode[] {
  if (isNode(value)) return [value];
  return Array.isArray(value) ? value.flatMap(nodesIn) : [];
}

export function childrenOf(node: SyntaxNode): SyntaxNode[] {
  return Object.values(node).flatMap(nodesIn);
}

export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
