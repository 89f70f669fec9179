import type { DraftAttachment } from '@orvik/shared/config/drafts';
import { atom, type Getter, type Setter, useAtomValue, useStore } from 'jotai';
import { atomFamily } from 'jotai-family';
import { useEffect, useMemo } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { type ComposerAttachment, readAttachment } from './attachments.ts';
import { isAttachedHere, rememberAttached } from './draft-files.ts';

/** What stands in a session's composer. */
export interface Draft {
  text: string;
  attachments: readonly ComposerAttachment[];
}

export const EMPTY_DRAFT: Draft = { text: '', attachments: [] };

const SAVE_DELAY_MS = 400;
/** Each save writes the files without a place of their own once more: with a large picture it waits for a longer pause. */
const SAVED_CHARACTERS_PER_MS = 5000;

interface DraftState {
  draft: Draft;
  /** What the last start left has been taken over. */
  isLoaded: boolean;
  isSaved: boolean;
}

const draftAtomFamily = atomFamily((_sessionId: string) =>
  atom<DraftState>({ draft: EMPTY_DRAFT, isLoaded: false, isSaved: true }),
);

export interface DraftAccess {
  draft: Draft;
  change(change: Partial<Draft>): void;
  /** Puts back what could not be sent, before what has been written since. */
  restore(draft: Draft): void;
}

/** The unsent message of a session. It is kept over restarts. */
export function useDraft(sessionId: string): DraftAccess {
  const store = useStore();
  const { draft } = useAtomValue(draftAtomFamily(sessionId));

  useEffect(() => {
    const load = () => {
      loadDraft(store.get, store.set, sessionId).catch((error) => console.error('[Drafts] Failed to load:', error));
    };
    const save = () => void saveDraft(store.get, store.set, sessionId);
    load();
    window.addEventListener('pagehide', save);
    const stopListening = bridge().onReconnected(() => {
      load();
      save();
    });
    return () => {
      window.removeEventListener('pagehide', save);
      stopListening();
      save();
    };
  }, [store, sessionId]);
  useEffect(() => {
    const length = draft.attachments.reduce((sum, { path, base64 = '' }) => {
      return sum + (isFilePath(path) ? 0 : base64.length);
    }, 0);
    const delay = SAVE_DELAY_MS + length / SAVED_CHARACTERS_PER_MS;
    const timer = setTimeout(() => void saveDraft(store.get, store.set, sessionId), delay);
    return () => clearTimeout(timer);
  }, [store, sessionId, draft]);

  const actions = useMemo(
    () => ({
      change: (change: Partial<Draft>) =>
        changeDraft(store.get, store.set, sessionId, (draft) => ({ ...draft, ...change })),
      restore: (unsent: Draft) => changeDraft(store.get, store.set, sessionId, (draft) => joinDrafts(unsent, draft)),
    }),
    [store, sessionId],
  );
  return { draft, ...actions };
}

/** Adds to what stands in the session's composer, after a blank line; never replaces it. */
export async function addToDraft(get: Getter, set: Setter, sessionId: string, text: string): Promise<void> {
  await loadDraft(get, set, sessionId);
  changeDraft(get, set, sessionId, (draft) => joinDrafts(draft, { text, attachments: [] }));
  await saveDraft(get, set, sessionId);
}

function changeDraft(get: Getter, set: Setter, sessionId: string, change: (draft: Draft) => Draft): void {
  const state = get(draftAtomFamily(sessionId));
  set(draftAtomFamily(sessionId), { ...state, draft: change(state.draft), isSaved: false });
}

function joinDrafts(first: Draft, second: Draft): Draft {
  return {
    text: [first.text, second.text].filter(Boolean).join('\n\n'),
    attachments: [...first.attachments, ...second.attachments],
  };
}

async function loadDraft(get: Getter, set: Setter, sessionId: string): Promise<void> {
  if (get(draftAtomFamily(sessionId)).isLoaded) return;
  // Asked together, so that both are about the same server.
  const [{ mode }, stored] = await Promise.all([bridge().getTransportConnectionState(), bridge().getDraft(sessionId)]);
  // Another machine's server must not choose which files of this one are read.
  const known = (stored?.attachments ?? []).filter(
    ({ path, content }) => mode === 'local' || content?.base64 !== undefined || isAttachedHere(sessionId, path),
  );
  const attachments = await Promise.all(known.map(readDraftAttachment));
  const state = get(draftAtomFamily(sessionId));
  if (state.isLoaded) return;
  const kept = { text: stored?.text ?? '', attachments: attachments.filter((attachment) => attachment !== null) };
  // The user may have begun to write.
  set(draftAtomFamily(sessionId), { ...state, draft: joinDrafts(kept, state.draft), isLoaded: true });
}

/** Never rejects: the next change tries again, or the next connection. */
async function saveDraft(get: Getter, set: Setter, sessionId: string): Promise<void> {
  if (get(draftAtomFamily(sessionId)).isSaved) return;
  try {
    await loadDraft(get, set, sessionId);
    const state = get(draftAtomFamily(sessionId));
    set(draftAtomFamily(sessionId), { ...state, isSaved: true });
    const { text, attachments } = state.draft;
    rememberAttached(
      sessionId,
      attachments.map(({ path }) => path),
    );
    await bridge().setDraft(sessionId, { text, attachments: attachments.map(toDraftAttachment) });
  } catch (error) {
    console.error('[Drafts] Failed to save:', error);
    set(draftAtomFamily(sessionId), (state) => ({ ...state, isSaved: false }));
  }
}

/** A file of the user's is read again; only what has no place of its own is kept whole. */
function toDraftAttachment(attachment: ComposerAttachment): DraftAttachment {
  const { path, name, type, mimeType, size, base64, thumbnailBase64 } = attachment;
  const content = { type, mimeType, size, thumbnailBase64 };
  return { path, name, content: isFilePath(path) ? content : { ...content, base64 } };
}

async function readDraftAttachment({ path, name, content }: DraftAttachment): Promise<ComposerAttachment | null> {
  const base64 =
    content?.base64 ??
    (await bridge()
      .readUserAttachmentBytes(path)
      .then(
        (file) => file?.base64,
        () => undefined,
      ));
  if (base64 === undefined) return null;
  const bytes = Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0));
  const attachment = await readAttachment(new File([bytes], name, { type: content?.mimeType ?? '' }));
  return attachment && { ...attachment, path };
}

function isFilePath(path: string): boolean {
  return /^(?:\/|[A-Za-z]:[\\/])/.test(path);
}
