import type { PluginComponentKind } from '../../ports/skills.ts';
import { extractCommandNames } from '../../utils/cli-icon-resolver.ts';
import { messageOf } from '../../utils/errors.ts';
import { parseMcpToolName } from '../mcp-tool-names.ts';
import type { GatePorts, ToolInput } from './pre-tool-use-types.ts';

export interface PluginGateContext {
  workspaceRootPath: string;
  sourceSlugs: readonly string[];
  skills: GatePorts['skills'];
  onDebug?: ((message: string) => void) | undefined;
}

interface Component {
  kind: PluginComponentKind;
  id: string;
}

const KIND_LABELS: Readonly<Record<PluginComponentKind, string>> = {
  skill: '技能',
  source: '数据源',
  tool: '工具',
  executable: '程序',
  automation: '自动化',
  role: '岗位预设',
  connector: '数据连接器',
};

/** Interpreters and launchers: the program that counts is among their arguments. */
const PLUGIN_EXECUTABLE_WRAPPERS: ReadonlySet<string> = new Set(
  'bash cmd node powershell pwsh py python python3 sh uv zsh'.split(' '),
);

/** The refusal of a call that uses something whose plugins are all switched off. */
export function getPluginExecutionBlock(
  toolName: string,
  input: ToolInput,
  { workspaceRootPath, sourceSlugs, skills, onDebug }: PluginGateContext,
): string | undefined {
  const components = getUsedComponents(toolName, input, sourceSlugs);
  try {
    for (const { kind, id } of components) {
      const access = skills.evaluatePluginComponentAccess(workspaceRootPath, kind, id);
      if (access.managed && !access.allowed) return describeBlock(kind, id, access.ownerPluginIds);
    }
    return undefined;
  } catch (error) {
    onDebug?.(`[PluginGate] registry check failed: ${messageOf(error)}`);
  }
  // Nobody knows what is switched off, so the application's own components stay off.
  const bundled = components.find(({ kind, id }) => skills.isBundledBaselineComponent(kind, id));
  if (!bundled) return undefined;
  const label = bundled.kind === 'skill' ? '技能' : '组件';
  return `功能中心状态无法验证，为保护数据，已阻止内置${label}“${bundled.id}”。请先修复插件状态或在功能中心重新测试。`;
}

function getUsedComponents(toolName: string, input: ToolInput, sourceSlugs: readonly string[]): Component[] {
  const components: Component[] = [{ kind: 'tool', id: toolName }];
  if (toolName === 'Skill' && typeof input.skill === 'string') {
    components.push({ kind: 'skill', id: input.skill.slice(input.skill.lastIndexOf(':') + 1) });
  }
  const source = parseMcpToolName(toolName, sourceSlugs)?.sourceSlug;
  if (source) components.push({ kind: 'source', id: source });
  if (typeof input.command === 'string' && (toolName === 'Bash' || toolName === 'Monitor')) {
    for (const id of getPluginExecutableCandidates(input.command)) components.push({ kind: 'executable', id });
  }
  return components.filter((component) => component.id !== '');
}

/** The program names that a command line may start, in the order in which they appear. */
export function getPluginExecutableCandidates(command: string): string[] {
  const candidates = new Set<string>();
  const add = (word: string) => {
    const name = executableBasename(word);
    if (!/^[a-z0-9][a-z0-9._-]{0,127}$/.test(name)) return;
    candidates.add(name);
    candidates.add(withoutExtension(name));
  };
  const names = extractCommandNames(command);
  names.forEach(add);
  if (names.some((name) => PLUGIN_EXECUTABLE_WRAPPERS.has(withoutExtension(executableBasename(name))))) {
    command.split(/[\s;&|()]+/).forEach(add);
  }
  return [...candidates];
}

function describeBlock(kind: PluginComponentKind, id: string, ownerPluginIds: readonly string[]): string {
  const owners = ownerPluginIds.length > 0 ? `（所属功能：${ownerPluginIds.join('、')}）` : '';
  return `功能中心中的${KIND_LABELS[kind]}“${id}”已停用、卸载或依赖不可用${owners}。请先在“功能中心”重新启用对应功能。`;
}

function executableBasename(word: string): string {
  const bare = word.trim().replace(/^["'`]+|["'`]+$/g, '');
  return bare.slice(Math.max(bare.lastIndexOf('/'), bare.lastIndexOf('\\')) + 1).toLowerCase();
}

function withoutExtension(name: string): string {
  return name.replace(/\.(?:bat|cmd|exe)$/, '');
}
