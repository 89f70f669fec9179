import { Check, Circle, FilePlus, LoaderCircle, MessageCircle, Pencil, X } from 'lucide-react';
import { type ReactNode, useEffect, useRef } from 'react';
import { EntityIcon } from '../../ui/icons/EntityIcon.tsx';
import { readIconValue } from '../../ui/icons/icon-value.ts';
import type { TurnActivity } from './types.ts';

const BY_STATUS: Readonly<Record<TurnActivity['status'], ReactNode>> = {
  pending: <Circle className="tone-quiet" />,
  running: <LoaderCircle className="tone-accent spin" />,
  backgrounded: <LoaderCircle className="tone-accent spin" />,
  completed: <Check className="tone-success" />,
  error: <X className="tone-destructive" />,
};

const BY_TOOL: Readonly<Record<string, ReactNode>> = {
  Edit: <Pencil className="tone-accent" />,
  Write: <FilePlus className="tone-accent" />,
};

export interface ActivityStatusIconProps {
  activity: TurnActivity;
  /** The activity's own icon, shown when it has worked. */
  icon?: string | undefined;
}

/** How a call stands; one that has worked shows what it was. */
export function ActivityStatusIcon({ activity, icon }: ActivityStatusIconProps) {
  const { type, status, toolName } = activity;
  if (type === 'intermediate') return <MessageCircle className="tone-quiet" />;
  const own = status === 'completed' ? readIconValue(icon) : undefined;
  const byTool = status === 'completed' && toolName ? BY_TOOL[toolName] : undefined;
  const fallback = byTool ?? BY_STATUS[status];
  return <FadeIn id={status}>{own ? <EntityIcon icon={own} fallback={fallback} /> : fallback}</FadeIn>;
}

/** By status alone: for what stands for several calls. */
export function GroupStatusIcon({ status }: Pick<TurnActivity, 'status'>) {
  return <FadeIn id={status}>{BY_STATUS[status]}</FadeIn>;
}

/** What replaces another icon fades in; the first is there at once. */
function FadeIn({ id, children }: { id: string; children: ReactNode }) {
  const firstId = useRef(id);
  const hasChanged = useRef(false);
  useEffect(() => {
    hasChanged.current ||= id !== firstId.current;
  }, [id]);
  return (
    <span key={id} className="step-icon" data-new={hasChanged.current || id !== firstId.current || undefined}>
      {children}
    </span>
  );
}
