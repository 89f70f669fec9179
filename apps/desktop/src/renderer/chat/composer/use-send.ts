import { findMentionTokens } from '@orvik/shared/agent/mentions';
import { useRef, useState } from 'react';
import type { MessageExtras } from '../../app/session/shell-context.ts';
import { t } from '../../ui/i18n.ts';
import { toast } from '../../ui/toast/toast.ts';
import { type ComposerAttachment, storeAttachments } from './attachments.ts';
import { type DraftAccess, EMPTY_DRAFT } from './drafts.ts';
import { type Mentionables, resolveMentionTokens } from './mentions.ts';

export interface SendOptions {
  sessionId: string;
  draft: DraftAccess;
  mentionables: Mentionables;
  onSubmit: (text: string, message: MessageExtras) => Promise<void>;
}

export interface Sending {
  /** Files that are on their way into the session's folder. */
  storingCount: number;
  /** Sends what stands in the composer. What the server does not take comes back. */
  send(): Promise<void>;
}

export function useSend({ sessionId, draft: access, mentionables, onSubmit }: SendOptions): Sending {
  const [storingCount, setStoringCount] = useState(0);
  /** Settles once the message before has gone out: one without files must not overtake it. */
  const last = useRef<Promise<unknown>>(Promise.resolve());

  const prepare = async (text: string, attachments: readonly ComposerAttachment[]): Promise<MessageExtras> => {
    if (attachments.length === 0) return await describeMentions(text, mentionables);
    setStoringCount((count) => count + attachments.length);
    try {
      const files = await storeAttachments(sessionId, attachments);
      return { ...files, ...(await describeMentions(text, mentionables)) };
    } finally {
      setStoringCount((count) => count - attachments.length);
    }
  };

  const send = async () => {
    const { draft } = access;
    const text = draft.text.trim();
    access.change(EMPTY_DRAFT);
    try {
      const ready = last.current.then(() => prepare(text, draft.attachments));
      last.current = ready.catch(() => {});
      await onSubmit(text, await ready);
    } catch (error) {
      access.restore(draft);
      toast.failure(error, t('toast.cannotSendRightNow'));
    }
  };
  return { storingCount, send };
}

/** What the transcript shows as badges, and the skills whose sources the turn needs. */
async function describeMentions(text: string, mentionables: Mentionables): Promise<MessageExtras> {
  const { skills, sources } = mentionables;
  const tokens = findMentionTokens(
    text,
    skills.map(({ slug }) => slug),
    sources.map(({ config }) => config.slug),
  );
  if (tokens.length === 0) return {};
  const skillSlugs = [...new Set(tokens.flatMap(({ type, id }) => (type === 'skill' ? [id] : [])))];
  const badges = await resolveMentionTokens(tokens, mentionables);
  return { badges, ...(skillSlugs.length > 0 && { skillSlugs }) };
}
