import type { PermissionMode } from '@orvik/shared/agent/mode-types';
import type { ThinkingLevel } from '@orvik/shared/config/thinking-levels';
import type { LoadedSource } from '@orvik/shared/ports/sources';
import type { FileAttachment } from '@orvik/shared/utils/files';
import type { MessageExtras } from '../../app/session/shell-context.ts';
import type { Interaction, InteractionResponse } from '../cards/types.ts';

export interface ChatInputProps {
  /** Absent where the first message creates the session. */
  sessionId?: string | undefined;
  /** Several take turns. */
  placeholder?: string | readonly string[] | undefined;
  disabled?: boolean | undefined;
  isProcessing?: boolean | undefined;

  inputValue: string;
  onInputChange: (text: string) => void;
  attachments?: readonly FileAttachment[] | undefined;
  onAttachmentsChange?: ((attachments: readonly FileAttachment[]) => void) | undefined;

  /** A control without its handler is not shown. */
  currentModel?: string | undefined;
  currentConnection?: string | undefined;
  onModelChange?: ((model: string, connection: string) => void) | undefined;
  thinkingLevel?: ThinkingLevel | undefined;
  onThinkingLevelChange?: ((level: ThinkingLevel) => void) | undefined;
  permissionMode?: PermissionMode | undefined;
  onPermissionModeChange?: ((mode: PermissionMode) => void) | undefined;
  sources?: readonly LoadedSource[] | undefined;
  enabledSourceSlugs?: readonly string[] | undefined;
  onSourcesChange?: ((slugs: string[]) => void) | undefined;
  workingDirectory?: string | undefined;
  onWorkingDirectoryChange?: ((path: string) => void) | undefined;

  /** Its card takes the place of the text field. */
  structuredInput?: Interaction | undefined;
  onStructuredResponse?: ((response: InteractionResponse) => void) | undefined;

  onSubmit: (text: string, message: MessageExtras) => void;
  onStop?: (() => void) | undefined;
  onFocusChange?: ((hasFocus: boolean) => void) | undefined;
}

/** The card in which a message is written: rich text with mentions, attachments, and the tools below. */
export function ChatInput(_props: ChatInputProps) {
  return null;
}
