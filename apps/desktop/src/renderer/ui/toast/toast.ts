import { messageOf } from '@orvik/shared/utils/errors';
import type { ReactNode } from 'react';
import { toast as sonner } from 'sonner';
import { t } from '../i18n.ts';

export interface ToastOptions {
  description?: ReactNode;
  /** One button, such as "Undo". */
  action?: { label: ReactNode; onClick: () => void } | undefined;
  /** Milliseconds; 5,000 by default. `Infinity` stays until it is closed. */
  duration?: number | undefined;
  /** A toast with the id of one in view replaces it. */
  id?: string | undefined;
  onDismiss?: (() => void) | undefined;
}

type Kind = 'success' | 'info' | 'warning' | 'error' | 'loading';

function show(kind: Kind) {
  return (title: ReactNode, { duration, id, action, onDismiss, description }: ToastOptions = {}): string | number =>
    sonner[kind](title, {
      description,
      ...(duration !== undefined && { duration }),
      ...(id !== undefined && { id }),
      ...(action && { action }),
      ...(onDismiss && { onDismiss }),
    });
}

/** Tells the outcome of something that the user did, from any code of the window. Each returns the toast's id. */
export const toast = {
  success: show('success'),
  info: show('info'),
  warning: show('warning'),
  error: show('error'),
  loading: show('loading'),
  /** Says what went wrong, under a title where the error's own words don't tell enough. */
  failure(error: unknown, title?: string) {
    const text = messageOf(error) || t('toast.unknownError');
    if (title) toast.error(title, { description: text });
    else toast.error(text);
  },
  dismiss: (id?: string | number) => void sonner.dismiss(id),
};
