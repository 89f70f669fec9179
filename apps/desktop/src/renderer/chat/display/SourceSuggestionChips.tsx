/*
 * Draws suggestions as a row of buttons, each with an icon for its kind and its text, and reports
 * the one clicked to the caller. Without suggestions it draws nothing at all.
 */
import {
  Calendar,
  CircleDot,
  Database,
  FileText,
  FolderOpen,
  GitPullRequest,
  ListTodo,
  type LucideIcon,
  Mail,
  MessageSquare,
  Newspaper,
} from 'lucide-react';
import { useT } from '../../ui/i18n.ts';
import { getSuggestionText, type Suggestion } from './suggestions.ts';

/**
 * The record type demands an entry for each kind, so a new kind does not compile until it has an
 * icon.
 */
const ICONS: Readonly<Record<Suggestion['kind'], LucideIcon>> = {
  email: Mail,
  calendar: Calendar,
  docs: FileText,
  chat: MessageSquare,
  code: GitPullRequest,
  issues: CircleDot,
  tasks: ListTodo,
  source: Database,
  connectEmail: Mail,
  files: FolderOpen,
  news: Newspaper,
};

export interface SourceSuggestionChipsProps {
  suggestions: readonly Suggestion[];
  onSelect: (suggestion: Suggestion) => void;
}

export function SourceSuggestionChips({ suggestions, onSelect }: SourceSuggestionChipsProps) {
  const t = useT();
  if (suggestions.length === 0) return null;
  // Kind and source slug make up the key: two suggestions of one kind need different slugs.
  return (
    <fieldset className="suggestions" aria-label={t('chat.suggestions.label')}>
      {suggestions.map((suggestion) => {
        const Icon = ICONS[suggestion.kind];
        return (
          <button
            key={`${suggestion.kind}:${suggestion.sourceSlug ?? ''}`}
            type="button"
            className="suggestion"
            onClick={() => onSelect(suggestion)}
          >
            <Icon />
            <span className="truncate">{getSuggestionText(suggestion)}</span>
          </button>
        );
      })}
    </fieldset>
  );
}
