/*
 * Writes mentions in the bracket form that goes into a message, and turns parsed mention tokens
 * back into badges with a name and an icon. Skills and sources are looked up by slug in the lists
 * of the caller; files and folders need no lookup, as their id is the path itself.
 */
import type { MentionToken } from '@orvik/shared/agent/mentions';
import type { LoadedSkill } from '@orvik/shared/ports/skills';
import type { LoadedSource } from '@orvik/shared/ports/sources';
import type { ContentBadge } from '@orvik/shared/protocol/messages';
import { resolveSkillIcon, resolveSourceIcon } from '../../ui/icons/icon-cache.ts';
import type { IconValue } from '../../ui/icons/icon-value.ts';
import { getPathName } from '../../ui/platform-path.ts';

/** Names a skill that lies outside the workspace. */
const GLOBAL_SKILL_PREFIX = 'quenlow-bundled';

/** What can be mentioned besides files. */
export interface Mentionables {
  skills: readonly LoadedSkill[];
  sources: readonly LoadedSource[];
  workspaceId: string;
}

export function toSkillMention({ slug, source }: LoadedSkill, workspaceId: string): string {
  // A workspace skill "plan" in workspace "w1" becomes [skill:w1:plan]; one from any other source
  // gets the fixed prefix instead.
  return `[skill:${source === 'workspace' ? workspaceId : GLOBAL_SKILL_PREFIX}:${slug}]`;
}

/** A path with a bracket would end its own mention too early, so it goes in as plain text. */
export function toPathMention(type: 'file' | 'folder', path: string): string {
  return path.includes(']') ? path : `[${type}:${path}]`;
}

export function getMentionLabel({ type, id }: MentionToken, { skills, sources }: Mentionables): string {
  // A slug that is no longer in the list, or an empty name, falls back to the id, so a badge has a
  // label even then.
  if (type === 'skill') return skills.find(({ slug }) => slug === id)?.metadata.name || id;
  if (type === 'source') return sources.find(({ config }) => config.slug === id)?.config.name || id;
  return getPathName(id);
}

/** Mentions as the transcript shows them. Icons that are still loading are waited for; one that fails is left out. */
export async function resolveMentionTokens(
  tokens: readonly MentionToken[],
  mentionables: Mentionables,
): Promise<ContentBadge[]> {
  // Icons load side by side, and the badges keep the order of the tokens.
  return await Promise.all(
    tokens.map(async (token) => {
      // The range is measured with fullMatch, so start and end fit the parsed text even where
      // rawText is written differently.
      const { type, id, fullMatch, startIndex: start } = token;
      const skill = type === 'skill' && mentionables.skills.find(({ slug }) => slug === id);
      return {
        type,
        label: getMentionLabel(token, mentionables),
        rawText: skill ? toSkillMention(skill, mentionables.workspaceId) : fullMatch,
        iconDataUrl: await findIcon(token, mentionables),
        ...((type === 'file' || type === 'folder') && { filePath: id }),
        start,
        end: start + fullMatch.length,
      };
    }),
  );
}

async function findIcon({ type, id }: MentionToken, mentionables: Mentionables): Promise<string | undefined> {
  const { skills, sources, workspaceId } = mentionables;
  const skill = type === 'skill' && skills.find(({ slug }) => slug === id);
  const source = type === 'source' && sources.find(({ config }) => config.slug === id);
  let icon: IconValue | undefined;
  try {
    if (skill) icon = await resolveSkillIcon(skill, workspaceId);
    if (source) icon = await resolveSourceIcon(source, workspaceId);
  } catch (error) {
    // Caught here because one rejection would make Promise.all fail and lose the badges of the
    // whole message.
    console.error(`[Composer] Failed to load the icon of ${id}:`, error);
  }
  return icon && icon.kind !== 'fallback' ? icon.value : undefined;
}
