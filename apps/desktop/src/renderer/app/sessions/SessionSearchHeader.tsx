/*
 * Draws the search field with its close button and, below it, a line on how the search is going.
 * It keeps no state: the text, the results and the handlers all come from the owner, and each
 * change goes straight back to it. The whole set of props is passed on to the status line, which
 * picks one message from it.
 */
import { LoaderCircle, Search, X } from 'lucide-react';
import type { FocusEventHandler, KeyboardEventHandler, Ref } from 'react';
import { useT } from '../../ui/i18n.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { TextField } from '../../ui/kit/Field.tsx';
import { MAX_RESULTS, MIN_QUERY_LENGTH } from './use-session-search.ts';

export interface SessionSearchHeaderProps {
  searchQuery: string;
  onSearchChange: (query: string) => void;
  /**
   * Without it the field has no close button.
   */
  onSearchClose?: (() => void) | undefined;
  onKeyDown?: KeyboardEventHandler<HTMLInputElement> | undefined;
  onFocus?: FocusEventHandler<HTMLInputElement> | undefined;
  onBlur?: FocusEventHandler<HTMLInputElement> | undefined;
  /**
   * Goes before the other outcomes: while it is true, neither the failure nor the count is shown.
   */
  isSearching?: boolean | undefined;
  isUnavailable?: boolean | undefined;
  resultCount?: number | undefined;
  /** There are more results than the list shows. */
  exceededLimit?: boolean | undefined;
  inputRef?: Ref<HTMLInputElement> | undefined;
  /**
   * Also names the field for screen readers. If it is missing, both uses fall back to the same
   * translated text.
   */
  placeholder?: string | undefined;
  readOnly?: boolean | undefined;
}

export function SessionSearchHeader(props: SessionSearchHeaderProps) {
  const { searchQuery, onSearchChange, onSearchClose, inputRef, placeholder, readOnly } = props;
  const t = useT();
  // The status line appears only once the text without its outer blanks has `MIN_QUERY_LENGTH`
  // characters, so " a " counts as one. Below that a count of results would mean nothing.
  return (
    <search className="block flex-none px-2 pb-2">
      <TextField
        ref={inputRef}
        type="text"
        icon={<Search className="icon-small tone-quiet" />}
        aria-label={placeholder ?? t('session.searchPlaceholder')}
        placeholder={placeholder ?? t('session.searchPlaceholder')}
        value={searchQuery}
        onValueChange={onSearchChange}
        onKeyDown={props.onKeyDown}
        onFocus={props.onFocus}
        onBlur={props.onBlur}
        readOnly={readOnly}
        action={
          onSearchClose && (
            <IconButton isSmall label={t('session.closeSearch')} onClick={onSearchClose}>
              <X />
            </IconButton>
          )
        }
      />
      {searchQuery.trim().length >= MIN_QUERY_LENGTH && (
        <p className="flex items-center gap-1 px-2 pt-2 type-small text-tertiary" role="status">
          <SearchStatus {...props} />
        </p>
      )}
    </search>
  );
}

/**
 * The order decides what is seen: loading hides a failure or count from before, and a failure
 * hides the count, which would otherwise read as zero results.
 */
function SearchStatus({ isSearching, isUnavailable, resultCount = 0, exceededLimit }: SessionSearchHeaderProps) {
  const t = useT();
  if (isSearching) {
    return (
      <>
        <LoaderCircle className="icon-tiny spin" />
        {t('common.loading')}
      </>
    );
  }
  if (isUnavailable) return <span className="text-destructive">{t('session.searchUnavailable')}</span>;
  // Past the limit the real count gives way to `MAX_RESULTS` with a plus sign. Otherwise 3 results
  // give "3", and a missing count gives "0".
  return t('session.results', { count: exceededLimit ? `${MAX_RESULTS}+` : String(resultCount) });
}
