/*
 * Draws the files attached to a message as a row of previews, followed by one spinner for each
 * file still being read. Removal is only reported to the parent, which owns the list. The previews
 * are memoized on the attachment object, so a changed attachment must come as a new object, and an
 * unchanged one should keep its identity.
 */
import { File, FileCode, FileText, Image, LoaderCircle, X } from 'lucide-react';
import { memo } from 'react';
import { useT } from '../../ui/i18n.ts';
import { type ComposerAttachment, formatSize } from './attachments.ts';

/**
 * The fallback for an attachment that has no picture to show.
 */
const ICONS = { image: Image, pdf: FileText, office: FileText, text: FileCode, audio: File, unknown: File };

export interface AttachmentStripProps {
  attachments: readonly ComposerAttachment[];
  /** How many files are being read. */
  loadingCount: number;
  disabled?: boolean | undefined;
  /**
   * Gets the object and not its path, which may occur twice in the list.
   */
  onRemove: (attachment: ComposerAttachment) => void;
}

export function AttachmentStrip({ attachments, loadingCount, disabled, onRemove }: AttachmentStripProps) {
  const t = useT();
  // Files that are still loading bring up the strip even before the first attachment exists.
  if (attachments.length === 0 && loadingCount === 0) return null;
  return (
    <ul className="attachments" aria-label={t('chat.attachFiles')}>
      {attachments.map((attachment, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the same file may be there twice
        <li key={`${attachment.path}:${index}`} className="attachment" title={attachment.name}>
          <Preview attachment={attachment} />
          {!disabled && (
            <button
              type="button"
              className="attachment-remove"
              aria-label={`${t('common.remove')}: ${attachment.name}`}
              onClick={() => onRemove(attachment)}
            >
              <X />
            </button>
          )}
        </li>
      ))}
      {Array.from({ length: loadingCount }, (_, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: all are the same
        <li key={index} className="attachment attachment-image" role="status" aria-label={t('common.loading')}>
          <LoaderCircle className="spin" />
        </li>
      ))}
    </ul>
  );
}

/** Not drawn again with every letter that is typed below: an image may have megabytes. */
const Preview = memo(function Preview({ attachment }: { attachment: ComposerAttachment }) {
  const { type, name, mimeType, base64, thumbnailBase64, size } = attachment;
  const Icon = ICONS[type];
  const thumbnail = thumbnailBase64 && `data:image/png;base64,${thumbnailBase64}`;
  if (type === 'image') {
    // The full image comes first, then the thumbnail, then the icon. The given mime type belongs
    // to the full image; a thumbnail is labelled as PNG.
    const source = base64 ? `data:${mimeType};base64,${base64}` : thumbnail;
    return (
      <span className="attachment-image">{source ? <img src={source} alt={name} draggable={false} /> : <Icon />}</span>
    );
  }
  return (
    <span className="attachment-file">
      {thumbnail ? <img src={thumbnail} alt="" draggable={false} /> : <Icon />}
      <span className="min-w-0">
        <span className="block truncate">{name}</span>
        <small>
          {getTypeCaption(name)} · {formatSize(size)}
        </small>
      </span>
    </span>
  );
});

/** The ending says more to people than the type. */
function getTypeCaption(name: string): string {
  const dot = name.lastIndexOf('.');
  // Position 0 is left out, so a name whose only dot stands in front has no ending: notes.tar.gz
  // gives GZ, while .env and README give FILE.
  return dot > 0 ? name.slice(dot + 1).toUpperCase() : 'FILE';
}
