/*
 * A send button that locks itself during a transfer and draws progress as a dash along an SVG
 * outline, whose length has to be measured first.
 */
import { useLayoutEffect, useRef, useState } from 'react';
import { Button } from '../../ui/kit/Button.tsx';

export interface ProgressSendButtonProps {
  onClick: () => void;
  disabled?: boolean | undefined;
  isTransferring: boolean;
  /** From 0 to 1. */
  progress: number;
}

/** Sends something large; a line around the button grows with what has arrived. */
export function ProgressSendButton({ onClick, disabled, isTransferring, progress }: ProgressSendButtonProps) {
  const outline = useRef<SVGRectElement>(null);
  // The outline's length in SVG units. At 400 and a progress of 0.25 the dash is "100 400"; at 0,
  // before measuring, "0 1" draws no line.
  const [length, setLength] = useState(0);
  // The rect exists only during a transfer. A layout effect measures it before the browser paints.
  useLayoutEffect(() => {
    if (isTransferring) setLength(outline.current?.getTotalLength() ?? 0);
  }, [isTransferring]);
  return (
    <span className="progress-send">
      <Button variant="primary" disabled={disabled || isTransferring} onClick={onClick}>
        {isTransferring ? 'Sending...' : 'Send'}
      </Button>
      {isTransferring && (
        <svg aria-hidden="true">
          <rect
            ref={outline}
            x="1"
            y="1"
            rx="10"
            style={{ strokeDasharray: length > 0 ? `${progress * length} ${length}` : '0 1' }}
          />
        </svg>
      )}
    </span>
  );
}
