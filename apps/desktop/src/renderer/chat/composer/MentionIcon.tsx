/*
 * Picks the icon for a mention by its type. Skills and sources are looked up by slug and get a
 * generic icon when none matches, as when one is gone but the text still names it; whatever is
 * left counts as a file.
 */
import type { MentionToken } from '@orvik/shared/agent/mentions';
import { Database, File, FileCode, Folder, Zap } from 'lucide-react';
import { SkillIcon, SourceIcon } from '../../ui/icons/EntityIcon.tsx';
import type { Mentionables } from './mentions.ts';

const CODE_EXTENSIONS = new Set(
  (
    'ts tsx js jsx mjs cjs py rs go java rb swift kt c cpp h hpp cs css scss less html vue svelte json yaml yml toml ' +
    'xml sh bash zsh fish md mdx sql graphql proto'
  ).split(' '),
);

export interface MentionIconProps extends Mentionables {
  mention: Pick<MentionToken, 'type' | 'id'>;
  size?: number | undefined;
}

export function MentionIcon({ mention: { type, id }, skills, sources, workspaceId, size = 16 }: MentionIconProps) {
  if (type === 'skill') {
    const skill = skills.find(({ slug }) => slug === id);
    return skill ? <SkillIcon skill={skill} workspaceId={workspaceId} size={size} /> : <Zap size={size} />;
  }
  if (type === 'source') {
    const source = sources.find(({ config }) => config.slug === id);
    return source ? <SourceIcon source={source} workspaceId={workspaceId} size={size} /> : <Database size={size} />;
  }
  if (type === 'folder') return <Folder size={size} />;
  // 'src/App.TSX' gives 'tsx' and the code icon. A name without a dot is taken whole, so 'LICENSE'
  // becomes 'license', which isn't in the set.
  const extension = id.split('.').at(-1)?.toLowerCase() ?? '';
  return CODE_EXTENSIONS.has(extension) ? <FileCode size={size} /> : <File size={size} />;
}
