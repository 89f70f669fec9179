import { createContext, type ReactNode, useContext, useEffect, useMemo, useRef, useState } from 'react';

const HINT_MS = 2000;

interface DoubleEscape {
  /** Tell the user to press Escape once more. */
  showEscapeOverlay: boolean;
  /** False for a first press, which shows the hint; true for a second one while it shows: interrupt now. */
  handleEscapePress(): boolean;
  dismissOverlay(): void;
}

const DoubleEscapeContext = createContext<DoubleEscape | null>(null);

/** A running answer is interrupted by two presses of Escape, not by a stray one. */
export function DoubleEscapeProvider({ children }: { children: ReactNode }) {
  const [isShown, setShown] = useState(false);
  // Two presses can come before the next render.
  const isArmed = useRef(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);

  const value = useMemo<DoubleEscape>(() => {
    const show = (shown: boolean) => {
      clearTimeout(timer.current);
      isArmed.current = shown;
      setShown(shown);
      if (shown) timer.current = setTimeout(() => show(false), HINT_MS);
    };
    return {
      showEscapeOverlay: isShown,
      handleEscapePress() {
        const isSecond = isArmed.current;
        show(!isSecond);
        return isSecond;
      },
      dismissOverlay: () => show(false),
    };
  }, [isShown]);
  return <DoubleEscapeContext value={value}>{children}</DoubleEscapeContext>;
}

export function useDoubleEscape(): DoubleEscape {
  const value = useContext(DoubleEscapeContext);
  if (!value) throw new Error('useDoubleEscape must be used within a DoubleEscapeProvider');
  return value;
}
