import { useState } from 'react';

/** The open state of something that floats: the owner's when it gives one, else its own. */
export function useOpenState(
  open?: boolean | undefined,
  onOpenChange?: ((open: boolean) => void) | undefined,
): [boolean, (open: boolean) => void] {
  const [ownOpen, setOwnOpen] = useState(false);
  return [
    open ?? ownOpen,
    (next) => {
      setOwnOpen(next);
      onOpenChange?.(next);
    },
  ];
}
