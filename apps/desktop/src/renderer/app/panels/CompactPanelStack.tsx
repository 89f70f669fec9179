import { type ReactNode, useEffect, useRef, useState } from 'react';

/** Longer than the slide. */
const SLIDE_MS = 320;

export interface CompactPanelStackProps {
  layer: 'navigator' | 'detail';
  /** Something is open and lies over the list. */
  isDetailActive: boolean;
  children: ReactNode;
}

/** One of the two layers of a narrow window: they slide, and only one is there for the user. */
export function CompactPanelStack({ layer, isDetailActive, children }: CompactPanelStackProps) {
  const isHidden = isDetailActive !== (layer === 'detail');
  const lastContent = useRef<ReactNode>(null);
  const [isAway, setAway] = useState(isHidden);
  useEffect(() => {
    if (!isHidden) lastContent.current = children;
  });
  useEffect(() => {
    if (!isHidden) return setAway(false);
    const timer = setTimeout(() => setAway(true), SLIDE_MS);
    return () => clearTimeout(timer);
  }, [isHidden]);
  // What was open is gone already; it stays in the picture until it is out of view.
  const content = isHidden && layer === 'detail' ? !isAway && lastContent.current : children;
  return (
    <div className="compact-layer" data-role={layer} data-hidden={isHidden || undefined} inert={isHidden}>
      {content}
    </div>
  );
}
