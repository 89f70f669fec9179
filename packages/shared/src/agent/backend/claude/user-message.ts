/*
 * Builds the messages that go to the Claude process, and amends failed Read results. A message
 * consists of the context parts, then each attachment with a note of its path and its content, and
 * last the user's text. An attachment that can't go inline is still known to the model by its note
 * if it has a stored path. Compact commands skip the builder and are wrapped by `toSDKUserMessage`
 * as plain strings, which keeps their slash in first place.
 */
import { extname } from 'node:path';
import type { SDKUserMessage } from '@anthropic-ai/claude-agent-sdk';
import { getSessionPlansPath } from '../../../sessions/paths.ts';
import type { FileAttachment } from '../../../utils/files.ts';
import { largePdfNote, shouldInlinePdf } from '../../inline-pdf.ts';
import { getPermissionModeDiagnostics } from '../../mode-manager.ts';
import type { ToolResultEvent } from '../events.ts';
import type { ClaudeHost } from './agent-state.ts';

/**
 * The SDK allows a plain string or a list of blocks as content; this is one element of the list.
 */
export type ContentBlock = Exclude<SDKUserMessage['message']['content'], string>[number];
type ImageMediaType = 'image/jpeg' | 'image/png' | 'image/gif' | 'image/webp';

/**
 * Pictures of other types, such as image/bmp, are not sent inline.
 */
const IMAGE_MEDIA_TYPES: readonly ImageMediaType[] = ['image/jpeg', 'image/png', 'image/gif', 'image/webp'];

/** Commands of the application's document tools that turn a file into text, by extension. */
const CONVERSION_COMMANDS: ReadonlyMap<string, readonly string[]> = new Map([
  ['pdf', ['markitdown', 'pdf-tool extract']],
  ['docx', ['markitdown']],
  ['xlsx', ['markitdown', 'xlsx-tool read']],
  ['pptx', ['markitdown', 'pptx-tool extract']],
  ['doc', ['markitdown']],
  ['xls', ['markitdown']],
  ['ppt', ['markitdown']],
  ['msg', ['markitdown']],
  ['eml', ['markitdown']],
  ['rtf', ['markitdown']],
  ['ics', ['ical-tool read']],
]);

/** The turn's message with its pictures and PDFs in it. */
export async function buildSDKUserMessage(
  host: ClaudeHost,
  text: string,
  attachments: readonly FileAttachment[] = [],
): Promise<SDKUserMessage> {
  const context = await buildContextParts(host);
  return toSDKUserMessage([
    ...context.map(textBlock),
    ...attachments.flatMap((attachment) => [...pathNote(attachment).map(textBlock), ...contentOf(attachment)]),
    // The process takes a slash at the beginning for one of its own commands, and some forget the conversation.
    ...(text.trim() ? [textBlock(text.startsWith('/') ? `\n${text}` : text)] : []),
  ]);
}

/**
 * Content is passed on unchanged, so a caller with a slash in its text decides itself whether it
 * may act as a command.
 */
export function toSDKUserMessage(content: string | ContentBlock[]): SDKUserMessage {
  return { type: 'user', message: { role: 'user', content }, parent_tool_use_id: null, session_id: '' };
}

/** Tells the model how to read a file that its Read tool could not read. */
export function withConversionTip(event: ToolResultEvent): ToolResultEvent {
  const path = event.input?.file_path;
  // Everything but a failed Read with a text and a path comes back as the same object.
  if (event.toolName !== 'Read' || !event.isError || !event.result || typeof path !== 'string') return event;
  // The lookup ignores case: `/w/report.DOCX` gives `docx`. A path without an extension gives an
  // empty key, which has no commands.
  const commands = CONVERSION_COMMANDS.get(extname(path).slice(1).toLowerCase());
  if (!commands) return event;
  // For `/w/a.pdf` this names both commands, joined by "or", each with the path in double quotes.
  const quoted = commands.map((command) => `\`${command} "${path}"\``).join(' or ');
  return { ...event, result: `${event.result}\n\nTip: Use ${quoted} to convert this file to readable text.` };
}

/** Once per message: the news that the user changed the mode is told only once. */
async function buildContextParts(host: ClaudeHost): Promise<string[]> {
  const { sessionId, config, promptBuilder, sourceManager } = host;
  const { permissionMode, modeVersion, lastChangedBy, lastChangedAt } = getPermissionModeDiagnostics(sessionId);
  host.debug(
    `[ModeSnapshot] sessionId=${sessionId} builder=buildSDKUserMessage mode=${permissionMode} modeVersion=${modeVersion} changedBy=${lastChangedBy} changedAt=${lastChangedAt}`,
  );
  const plansFolderPath = getSessionPlansPath(config.workspace.rootPath, sessionId);
  return promptBuilder.buildContextParts({ plansFolderPath }, sourceManager.formatSourceState());
}

/**
 * The list holds one text or none, so that the caller can spread it without a check. A file
 * without a stored path gets no note, since there is nothing the model could open.
 */
function pathNote({ name, storedPath, markdownPath }: FileAttachment): string[] {
  if (!storedPath) return [];
  const lines = [`[Attached file: ${name}]`, `[Stored at: ${storedPath}]`];
  if (markdownPath) lines.push(`[Markdown version: ${markdownPath}]`);
  return [lines.join('\n')];
}

function contentOf(attachment: FileAttachment): ContentBlock[] {
  const { type, mimeType, base64, storedPath } = attachment;
  // Without loaded data only the path note can speak for the file.
  if (!base64) return [];
  if (type === 'image') {
    const mediaType = IMAGE_MEDIA_TYPES.find((known) => known === mimeType);
    if (!mediaType) return [];
    return [{ type: 'image', source: { type: 'base64', media_type: mediaType, data: base64 } }];
  }
  if (type !== 'pdf') return [];
  // The size matters only when a stored copy exists to point to. A PDF of 12 MB without one goes
  // inline, because the model would otherwise get nothing of it.
  if (storedPath && !shouldInlinePdf(attachment)) return [textBlock(largePdfNote(attachment))];
  return [{ type: 'document', source: { type: 'base64', media_type: 'application/pdf', data: base64 } }];
}

export function textBlock(text: string): ContentBlock {
  return { type: 'text', text };
}
