/*
 * Wraps clipboard writing in a hook with a short-lived success flag.
 */
import { useEffect, useRef, useState } from 'react';

const COPIED_MS = 2000;

/** Copies to the clipboard; `isCopied` for two seconds after it has worked. */
export function useCopy(failure = 'Failed to copy:'): { isCopied: boolean; copy: (text: string) => void } {
  const [isCopied, setCopied] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const copy = async (text: string) => {
    try {
      await navigator.clipboard.writeText(text);
    } catch (error) {
      console.error(failure, error);
      return;
    }
    // A second copy within the two seconds must drop the first timer, or that would end the new
    // confirmation early.
    clearTimeout(timer.current);
    setCopied(true);
    timer.current = setTimeout(() => setCopied(false), COPIED_MS);
  };
  return { isCopied, copy };
}
