/*
 * Lays a splash over the page and reports when its exit animation has ended.
 */
import { createPortal } from 'react-dom';
import { Mark } from '../../ui/icons/mark.ts';

export interface SplashScreenProps {
  isExiting: boolean;
  onExitComplete: () => void;
}

/** Covers the window until there is something to show in it. */
export function SplashScreen({ isExiting, onExitComplete }: SplashScreenProps) {
  // Animation events bubble, so the end of a child's animation must not count, nor one before the
  // exit.
  return createPortal(
    <div
      className="splash"
      data-exiting={isExiting || undefined}
      aria-hidden
      onAnimationEnd={({ target, currentTarget }) => target === currentTarget && isExiting && onExitComplete()}
    >
      <Mark />
    </div>,
    document.body,
  );
}
