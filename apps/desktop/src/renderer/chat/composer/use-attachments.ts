/*
 * Takes in files for the composer and turns each into an attachment. A paste is first sorted out
 * and named, then goes through the same `add` as other files: the sizes of the whole batch are
 * checked, and after that the files are read one by one and appended. The list itself belongs to
 * the caller, who gets every new version through `onChange`; a ref mirrors it for the code that
 * goes on after an await.
 */
import { type ClipboardEvent, useRef, useState } from 'react';
import { t } from '../../ui/i18n.ts';
import { toast } from '../../ui/toast/toast.ts';
import {
  type ComposerAttachment,
  checkAttachmentSizes,
  formatSize,
  namePastedFiles,
  readAttachment,
} from './attachments.ts';

export interface AttachmentsOptions {
  attachments: readonly ComposerAttachment[];
  onChange: (attachments: readonly ComposerAttachment[]) => void;
  disabled: boolean;
}

export interface AttachmentActions {
  /** How many files are being read. */
  loadingCount: number;
  add(files: readonly File[], names?: readonly string[]): Promise<void>;
  remove(attachment: ComposerAttachment): void;
  paste(event: ClipboardEvent): void;
}

/** Reads the files that the user drops, picks or pastes. */
export function useAttachments({ attachments, onChange, disabled }: AttachmentsOptions): AttachmentActions {
  const [loadingCount, setLoadingCount] = useState(0);
  // Files come one after the other, and each must find those before it.
  const latest = useRef(attachments);
  latest.current = attachments;
  const change = (next: readonly ComposerAttachment[]) => {
    // Set at once, because the caller's new list only comes in with a later render. A file that is
    // read before then would be appended to the old list, and the one before it would be lost.
    latest.current = next;
    onChange(next);
  };

  const add = async (files: readonly File[], names: readonly string[] = files.map(({ name }) => name)) => {
    // What is already attached counts too, and one problem turns down the whole batch before a
    // file is read.
    const problem = checkAttachmentSizes([
      ...latest.current.map(({ name, size, mimeType: type }) => ({ name, size, type })),
      ...files.map(({ size, type }, index) => ({ name: names[index] ?? '', size, type })),
    ]);
    if (problem) {
      const size = formatSize(problem.size);
      const limit = formatSize(problem.limit);
      if (problem.kind === 'file') {
        const description = t('toast.attachmentTooLargeDescription', { size, limit });
        toast.error(t('toast.attachmentTooLarge', { name: problem.name }), { description });
      } else {
        const description = t('toast.attachmentsTooLargeDescription', { size, limit });
        toast.error(t('toast.attachmentsTooLarge'), { description });
      }
      return;
    }
    // Batches can overlap: two files added while one is still being read make 3, and each read
    // takes off one.
    setLoadingCount((count) => count + files.length);
    for (const [index, file] of files.entries()) {
      const name = names[index] ?? file.name;
      const attachment = await readAttachment(file, name);
      setLoadingCount((count) => count - 1);
      // An empty one can't be kept.
      if (attachment?.size) change([...latest.current, attachment]);
      else toast.error(t('chat.attachmentFailed', { name }));
    }
  };

  return {
    loadingCount,
    add,
    // Compared by identity, so pass the object from the list; an equal copy removes nothing.
    remove: (attachment) => change(latest.current.filter((each) => each !== attachment)),
    paste(event) {
      const { clipboardData } = event;
      // Office programs add a picture of the text.
      const isText = clipboardData.types.includes('text/html') && clipboardData.getData('text/plain').trim() !== '';
      const files = isText ? [] : [...clipboardData.files];
      // The event is left alone here, so that the browser pastes text in its usual way.
      if (disabled || files.length === 0) return;
      event.preventDefault();
      void add(files, namePastedFiles(files, latest.current));
    },
  };
}
