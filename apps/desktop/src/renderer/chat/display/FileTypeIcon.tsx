/*
 * Picks the icon for an entry of a session's folder: directories by whether they are open, files
 * by their extension.
 */
import type { SessionFile } from '@orvik/shared/protocol/session-records';
import { File, FileCode, FileImage, FileText, Folder, FolderOpen } from 'lucide-react';

const BY_EXTENSION = [
  [new Set(['md', 'markdown']), FileText],
  [new Set(['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg', 'ico']), FileImage],
  [new Set(['ts', 'tsx', 'js', 'jsx', 'json', 'yaml', 'yml', 'py', 'rb', 'go', 'rs']), FileCode],
] as const;

export function FileTypeIcon({
  entry,
  isExpanded,
}: {
  entry: Pick<SessionFile, 'name' | 'type'>;
  isExpanded: boolean;
}) {
  if (entry.type === 'directory') return isExpanded ? <FolderOpen /> : <Folder />;
  // The last part after a dot, in lower case: `Notes.MD` gives `md`. A name without a dot gives
  // the whole name, so `Makefile` matches no set and gets the plain file icon.
  const extension = entry.name.split('.').at(-1)?.toLowerCase() ?? '';
  const Icon = BY_EXTENSION.find(([extensions]) => extensions.has(extension))?.[1] ?? File;
  return <Icon />;
}
