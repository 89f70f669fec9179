import { Tooltip as Radix } from 'radix-ui';
import type { ReactElement, ReactNode } from 'react';
import { isFocusMovedByUser } from '../focus/last-input.ts';
import { useRadixEscape } from '../layers/use-layer.ts';
import { Keys } from './Badge.tsx';

export interface TooltipProps {
  content: ReactNode;
  keys?: readonly string[] | undefined;
  side?: 'top' | 'right' | 'bottom' | 'left';
  /** One element that takes the focus and a ref. */
  children: ReactElement;
}

/** Explains what it is around. Whatever matters must be readable without it. */
export function Tooltip({ content, keys, side = 'bottom', children }: TooltipProps) {
  const onEscapeKeyDown = useRadixEscape();
  return (
    <Radix.Root>
      <Radix.Trigger
        asChild
        onFocus={(event) => {
          // Keeps the tooltip closed.
          if (!isFocusMovedByUser()) event.preventDefault();
        }}
      >
        {children}
      </Radix.Trigger>
      <Radix.Portal>
        <Radix.Content
          className="tooltip max-w-80"
          side={side}
          sideOffset={6}
          collisionPadding={8}
          onEscapeKeyDown={onEscapeKeyDown}
        >
          {content}
          {keys && <Keys keys={keys} />}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
