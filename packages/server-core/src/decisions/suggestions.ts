import type { SuggestionCandidate } from '@orvik/shared/ports/decisions';

/** Whether a message may need a skill or source that its author did not name. */
export function wantsSuggestion(
  message: string,
  options: { hidden?: boolean | undefined; skillSlugs?: readonly string[] | undefined } = {},
): boolean {
  const text = message.trim();
  if (text === '' || text.startsWith('/') || options.hidden || options.skillSlugs?.length) return false;
  if (text.includes('[skill:') || text.includes('[source:')) return false;
  // Sent again after a source was activated for it.
  return !/\n\n\[[\w.-]+ activated\]$/.test(text);
}

/** What the agent is told of a skill or source that the message may need. */
export function formatSuggestionHint({ kind, name, slug, path }: SuggestionCandidate): string {
  const suggestion =
    kind === 'skill'
      ? `the skill "${name}" (slug: ${slug}). If it applies, read ${path} first and follow it.`
      : `the source "${name}" (slug: ${slug}), which is not active in this session. If the request needs it, read its guide.md in ${path} and activate it with source_test.`;
  return `<system-reminder>A quick check by the decision model suggests this request may need ${suggestion} Ignore this if it does not fit.</system-reminder>`;
}
