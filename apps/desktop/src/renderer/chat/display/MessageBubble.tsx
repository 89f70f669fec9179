/*
 * Draws a message of the user: attachments first, then the text in a bubble, then a mark while it
 * is queued. Clicks on attachments and on files in the text go to the same handler, so both open
 * in the same way.
 */
import type { StoredAttachment } from '@orvik/shared/protocol/messages';
import { FileText } from 'lucide-react';
import type { WindowMessage } from '../../app/session/types.ts';
import { useT } from '../../ui/i18n.ts';
import { Badge } from '../../ui/kit/Badge.tsx';
import type { TurnHandlers } from '../turns/TurnCard.tsx';
import { MessageText } from './MessageText.tsx';

export interface MessageBubbleProps {
  message: WindowMessage;
  handlers: TurnHandlers;
}

/** What the user has written. */
export function MessageBubble({ message, handlers }: MessageBubbleProps) {
  const t = useT();
  const { content, badges, attachments = [], isQueued } = message;
  // A message of attachments alone has blank content and gets no empty bubble.
  return (
    <div className="message">
      {attachments.length > 0 && (
        <div className="message-attachments">
          {attachments.map((attachment) => (
            <Attachment key={attachment.id} attachment={attachment} onOpen={handlers.onFileClick} />
          ))}
        </div>
      )}
      {content.trim() && (
        <div className="bubble">
          <MessageText
            text={content}
            badges={badges}
            onUrlClick={handlers.onUrlClick}
            onFileClick={handlers.onFileClick}
          />
        </div>
      )}
      {isQueued && <Badge>{t('chat.queuedBadge')}</Badge>}
    </div>
  );
}

interface AttachmentProps {
  attachment: StoredAttachment;
  onOpen: (path: string) => void;
}

function Attachment({ attachment: { name, type, storedPath, thumbnailBase64 }, onOpen }: AttachmentProps) {
  const t = useT();
  // Serves as tooltip and as accessible name, since the picture has an empty `alt` and an image
  // shows no file name.
  const label = t('chat.clickToOpen', { name });
  // An image without a thumbnail is drawn like a file, with icon and name. Another type with a
  // thumbnail shows the picture and keeps its name beside it.
  const isImage = type === 'image' && thumbnailBase64 !== undefined;
  return (
    <button
      type="button"
      className={isImage ? 'message-image' : 'message-file'}
      title={label}
      aria-label={label}
      onClick={() => onOpen(storedPath)}
    >
      {thumbnailBase64 ? <img src={`data:image/png;base64,${thumbnailBase64}`} alt="" /> : <FileText />}
      {!isImage && <span className="truncate">{name}</span>}
    </button>
  );
}
