import { formatBytes } from '../utils/binary-detection.ts';
import { escapePromptXmlAttr, sanitizePromptBody, sanitizePromptLine } from './sanitize.ts';

/** The project that a session is bound to, as it was when its agent first needed it. */
export interface ProjectPromptContext {
  name: string;
  description?: string | undefined;
  details?: string | undefined;
  /** Absolute folder of the reference files. */
  assetsPath: string;
  assets: { filename: string; mimeType: string; sizeBytes: number }[];
  memoryPath: string;
  memoryContent?: string | undefined;
}

const PROJECT_BLOCK_TAGS = [
  'project_context',
  'project_assets_path',
  'project_assets',
  'project_memory_path',
  'project_memory',
];

const ASSETS_GUIDANCE = `<project_assets> lists reference files that the user gave to the project.
When one of them matters for the task, read it by its absolute path: the folder in <project_assets_path> joined with the file name.
Read them one at a time and only when relevant, never all of them.`;

const MEMORY_GUIDANCE = '<project_memory> is the accumulated knowledge of this project; treat it as authoritative.';

const MEMORY_NOTES_GUIDANCE = `When you learn something lasting (a decision, a pitfall, a convention, a preference of the user for this project), add a short note with the project_memory_append tool.
Never rewrite MEMORY.md with Write or Edit: other sessions append to it at the same time.
What you see in <project_memory> is a snapshot from the start of this session.
When a note is outdated, append the correction.`;

/** The block about the session's project in the system prompt. */
export function formatProjectContextForPrompt(project: ProjectPromptContext, hasSessionTools = false): string {
  const body = (text: string) => sanitizePromptBody(text, PROJECT_BLOCK_TAGS);
  const word = (text: string) => sanitizePromptLine(text, PROJECT_BLOCK_TAGS);
  const memory = project.memoryContent?.trim();
  const assets = project.assets.map(
    ({ filename, mimeType, sizeBytes }) => `- ${word(filename)} (${word(mimeType)}, ${formatBytes(sizeBytes)})`,
  );
  return [
    '',
    `<project_context project="${escapePromptXmlAttr(project.name)}">`,
    ...[project.description, project.details].flatMap((text) => (text?.trim() ? [body(text.trim()), ''] : [])),
    `<project_assets_path>${body(project.assetsPath)}</project_assets_path>`,
    ...(assets.length > 0 ? ['<project_assets>', ...assets, '</project_assets>'] : []),
    `<project_memory_path>${body(project.memoryPath)}</project_memory_path>`,
    ...(memory ? ['<project_memory>', body(memory), '</project_memory>'] : []),
    '',
    'The user has bound this session to the project above.',
    ...(assets.length > 0 ? [ASSETS_GUIDANCE] : []),
    ...(memory || hasSessionTools ? [MEMORY_GUIDANCE] : []),
    ...(hasSessionTools ? [MEMORY_NOTES_GUIDANCE] : []),
    '</project_context>',
    '',
  ].join('\n');
}
