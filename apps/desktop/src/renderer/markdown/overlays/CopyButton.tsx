/*
 * Copies a given text on click and confirms it on the button itself, whose label and icon both
 * follow the state that useCopy keeps.
 */
import { Check, Copy } from 'lucide-react';
import { useT } from '../../ui/i18n.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { useCopy } from './use-copy.ts';

export interface CopyButtonProps {
  content: string;
  /** "Copy" when absent. */
  title?: string | undefined;
  className?: string | undefined;
  isSmall?: boolean | undefined;
}

export function CopyButton({ content, title, className, isSmall = false }: CopyButtonProps) {
  const t = useT();
  // While isCopied is true, the confirmation also replaces a title that the caller gave.
  const { isCopied, copy } = useCopy();
  return (
    <IconButton
      label={isCopied ? t('common.copied') : (title ?? t('common.copy'))}
      isSmall={isSmall}
      className={className}
      onClick={() => copy(content)}
    >
      {isCopied ? <Check className="tone-success" /> : <Copy />}
    </IconButton>
  );
}
