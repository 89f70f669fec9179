import type { MessageExtras } from '../../app/session/shell-context.ts';
import type { Interaction, InteractionResponse } from '../cards/types.ts';
import type { FollowUpItem } from './FollowUpChips.tsx';

export interface ComposerProps {
  sessionId: string;
  /** No tray and no hints; follows the window when absent. */
  compactMode?: boolean | undefined;
  /** A question of the agent. Its card takes the place of the text field; the draft stays. */
  structuredInput?: Interaction | undefined;
  onStructuredResponse?: ((response: InteractionResponse) => void) | undefined;
  /** Rejects when the server did not take the message: it then returns to the field. */
  onSubmit: (text: string, message: MessageExtras) => Promise<void>;
  /** Notes on earlier answers that go with the next message. */
  followUps?: readonly FollowUpItem[] | undefined;
  onFollowUpClick?: ((item: FollowUpItem, anchor: { x: number; y: number }) => void) | undefined;
  onFollowUpIndexClick?: ((item: FollowUpItem) => void) | undefined;
  /** Offers to run a pasted command in the background. */
  onRunCommand?: ((command: string) => void) | undefined;
}

/** The foot of a session's chat: how the agent works, the message being written, and the keys that help with it. */
export function Composer(_props: ComposerProps) {
  return null;
}
