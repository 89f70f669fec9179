import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { getDefaultLlmConnection, getLlmConnections } from '../../config/llm-storage.ts';
import { THINKING_LEVEL_IDS } from '../../config/thinking-levels.ts';
import type { LoadedSkill, SkillsPort } from '../../ports/skills.ts';
import type { LoadedSource } from '../../ports/sources.ts';
import { expandPath } from '../../utils/paths.ts';
import { cutText } from '../../utils/text.ts';
import type { RecoveryMessage, SpawnSessionHelp, SpawnSessionRequest } from '../backend/types.ts';
import { parseMentions, resolveFileMentions, resolveSkillMentions, resolveSourceMentions } from '../mentions.ts';
import { PERMISSION_MODE_ORDER, type PermissionMode } from '../mode-types.ts';

export interface SkillPathExtraction {
  /** From a skill's slug to its `SKILL.md`, in the order of the mentions. */
  skillPaths: Map<string, string>;
  /** The message with every mention in plain words. */
  cleanMessage: string;
  /** Mentioned slugs that name no skill. */
  missingSkills: string[];
}

interface SkillContext {
  skills: SkillsPort;
  workspaceRootPath: string;
  /** The folder that the user works in; it may hold skills of its own. */
  projectRootPath: string | undefined;
  /** Base of relative paths in mentions. */
  workingDirectory: string;
  debug: (line: string) => void;
}

const RECOVERY_MESSAGE_CHARS = 1000;
const SEED_MESSAGE_CHARS = 1200;
const SEED_MESSAGES = 24;

/** Finds the skills that a message mentions. Their files are not read here. */
export function extractSkillPaths(message: string, context: SkillContext): SkillPathExtraction {
  const { skills, workspaceRootPath, projectRootPath, debug } = context;
  const builtIn = bySlug(skills.loadBundledPluginSkills(workspaceRootPath));
  const all = new Map([...builtIn, ...bySlug(skills.loadAllSkills(workspaceRootPath, projectRootPath))]);
  debug(`[extractSkillPaths] Available skills: ${[...all.keys()].join(', ')}`);

  // This qualifier means the built-in skill, also where the user has one of the same name.
  const builtInMentions = new Set(
    [...message.matchAll(/\[skill:quenlow-bundled:([\w-]+)\]/g)].map((match) => match[1]),
  );
  const skillOf = (slug: string) => (builtInMentions.has(slug) ? builtIn : all).get(slug);

  const mentions = parseMentions(message, [...all.keys()], []);
  const skillPaths = new Map<string, string>();
  for (const slug of mentions.skills) {
    const skill = skillOf(slug);
    if (!skill) continue;
    const path = join(skill.path, 'SKILL.md');
    if (existsSync(path)) {
      skillPaths.set(slug, path);
      debug(`[extractSkillPaths] Resolved skill ${slug} → ${path}`);
    } else {
      debug(`[extractSkillPaths] SKILL.md not found: ${path}`);
    }
  }

  const names = new Map([...all.keys()].map((slug) => [slug, skillOf(slug)?.metadata.name ?? slug]));
  const withoutSkills = resolveSkillMentions(message, names);
  const cleanMessage = resolveFileMentions(resolveSourceMentions(withoutSkills), context.workingDirectory).trim();
  return { skillPaths, cleanMessage, missingSkills: mentions.invalidSkills };
}

function bySlug(skills: readonly LoadedSkill[]): Map<string, LoadedSkill> {
  return new Map(skills.map((skill) => [skill.slug, skill]));
}

/** Tells the model to read the mentioned skills first; empty without any. */
export function formatSkillDirective(skillPaths: ReadonlyMap<string, string>): string {
  if (skillPaths.size === 0) return '';
  return [
    "Before proceeding with the user's request, you MUST read the following skill instruction files using the Read tool or `cat` via Bash:",
    ...[...skillPaths].map(([slug, path]) => `- ${path} (skill: ${slug})`),
    '',
    'Do not take any other action until you have read these files.',
  ].join('\n');
}

/** Recent conversation for a backend that has to start a new one; ends in a blank line. */
export function formatRecoveryContext(messages: readonly RecoveryMessage[] | undefined): string | undefined {
  if (!messages?.length) return undefined;
  return `<conversation_recovery>
This session was interrupted and is being restored. The recent conversation follows.

${formatMessages(messages, RECOVERY_MESSAGE_CHARS)}

Please continue naturally from where the conversation left off.
</conversation_recovery>

`;
}

/** The parent's transcript for a branch whose backend conversation starts empty. */
export function formatBranchSeedContext(messages: readonly RecoveryMessage[] | undefined): string | undefined {
  if (!messages?.length) return undefined;
  return `<branch_seed_context>
This is a branched conversation. The context below is the parent transcript up to the selected branch point. Ignore and do not assume any parent messages that came after this cutoff.

${formatMessages(messages.slice(-SEED_MESSAGES), SEED_MESSAGE_CHARS)}
</branch_seed_context>`;
}

function formatMessages(messages: readonly RecoveryMessage[], maxChars: number): string {
  return messages
    .map(({ type, content }) => {
      const text = content.length > maxChars ? `${cutText(content, maxChars)}...[truncated]` : content;
      return `[${type === 'user' ? 'User' : 'Assistant'}]: ${text}`;
    })
    .join('\n\n');
}

const spawnSessionInput = z.object({
  prompt: z.string(),
  name: z.string().optional(),
  llmConnection: z.string().optional(),
  model: z.string().optional(),
  enabledSourceSlugs: z.array(z.string()).optional(),
  permissionMode: z.enum(PERMISSION_MODE_ORDER).optional(),
  thinkingLevel: z.enum(THINKING_LEVEL_IDS).optional(),
  labels: z.array(z.string()).optional(),
  workingDirectory: z.string().optional().catch(undefined),
  projectId: z.string().optional(),
  attachments: z.array(z.object({ path: z.string(), name: z.string().optional() })).optional(),
});

/** Reads what the model gave the `spawn_session` tool; throws with a text for the model. */
export function parseSpawnSessionInput(input: Readonly<Record<string, unknown>>): SpawnSessionRequest {
  if (typeof input.prompt !== 'string' || input.prompt.trim() === '') {
    throw new Error('prompt is required when not in help mode. Call with help=true to see available options.');
  }
  const parsed = spawnSessionInput.safeParse(input);
  if (!parsed.success) throw new Error(`Invalid spawn_session input:\n${z.prettifyError(parsed.error)}`);
  const { workingDirectory, ...request } = parsed.data;
  return { ...request, ...(workingDirectory && { workingDirectory: expandPath(workingDirectory) }) };
}

/** What an agent may choose from when it starts a session. */
export function describeSpawnOptions(
  sources: readonly LoadedSource[],
  activeSlugs: ReadonlySet<string>,
  permissionMode: PermissionMode,
): SpawnSessionHelp {
  const defaultConnection = getDefaultLlmConnection();
  return {
    connections: getLlmConnections().map(({ slug, name, providerType, models = [], defaultModel }) => ({
      slug,
      name,
      isDefault: slug === defaultConnection,
      providerType,
      models: models.map((model) => (typeof model === 'string' ? model : model.id)),
      defaultModel,
    })),
    sources: sources.map(({ config: { slug, name, type } }) => ({ slug, name, type, enabled: activeSlugs.has(slug) })),
    defaults: { defaultConnection, permissionMode },
  };
}
