/*
 * Picks up to four starting points for a new session. Usable sources are sorted into kinds, by
 * provider name or, for Google and Microsoft, by the address of their interface. The first source
 * of each known kind leads, then those of no known kind, then general suggestions fill what room
 * is left.
 */
import type { FolderSourceConfig, LoadedSource } from '@orvik/shared/ports/sources';
import { t } from '../../ui/i18n.ts';

/** From the most to the least telling; sources of no known kind come after them. */
const SOURCE_KINDS = ['email', 'calendar', 'docs', 'chat', 'code', 'issues', 'tasks'] as const;
const GENERAL_KINDS = ['connectEmail', 'files', 'news'] as const;
const MAX_SUGGESTIONS = 4;

type SourceKind = (typeof SOURCE_KINDS)[number] | 'source';

export type Suggestion =
  | { kind: SourceKind; sourceSlug: string; sourceName: string }
  | { kind: (typeof GENERAL_KINDS)[number]; sourceSlug?: undefined; sourceName?: undefined };

const KIND_BY_PROVIDER: Readonly<Record<string, SourceKind>> = {
  gmail: 'email',
  outlook: 'email',
  slack: 'chat',
  discord: 'chat',
  notion: 'docs',
  github: 'code',
  gitlab: 'code',
  linear: 'issues',
  jira: 'issues',
  sentry: 'issues',
  todoist: 'tasks',
  asana: 'tasks',
  clickup: 'tasks',
};

/** Services of providers that have several, by the address of their interface. */
const SERVICES: readonly (readonly [RegExp, SourceKind])[] = [
  [/calendar|\/events/i, 'calendar'],
  [/teams|\/chats/i, 'chat'],
  [/gmail|outlook|\/mail|\/messages/i, 'email'],
  [/drive|docs|sheets|sharepoint|\/sites/i, 'docs'],
];

/** What a new session could begin with, from the sources that can be used. `canConnect`: new ones can be added. */
export function getSuggestions(sources: readonly LoadedSource[], { canConnect = true } = {}): Suggestion[] {
  // A source that was never tested still counts; only a failed connection or a disabled source
  // rules it out.
  const usable = sources.filter(({ config }) => config.enabled && config.connectionStatus !== 'failed');
  const offered = usable.map(({ config }): Suggestion & { kind: SourceKind } => {
    return { kind: classifySource(config), sourceSlug: config.slug, sourceName: config.name };
  });
  // The order of SOURCE_KINDS decides here, not that of the sources. A kind that no source has
  // adds nothing.
  const firstOfKind = SOURCE_KINDS.flatMap((kind) => offered.find((suggestion) => suggestion.kind === kind) ?? []);
  const others = offered.filter(({ kind }) => kind === 'source');
  // Connecting email is suggested only if new sources can be added and no usable one is email.
  const needsEmail = canConnect && !firstOfKind.some(({ kind }) => kind === 'email');
  const general = GENERAL_KINDS.filter((kind) => needsEmail || kind !== 'connectEmail').map((kind) => ({ kind }));
  return [...firstOfKind, ...others, ...general].slice(0, MAX_SUGGESTIONS);
}

function classifySource({ provider, api }: FolderSourceConfig): SourceKind {
  if (provider !== 'google' && provider !== 'microsoft') return KIND_BY_PROVIDER[provider] ?? 'source';
  // The first match wins, so the order of SERVICES matters: an address with both /chats and
  // /messages is chat, not email.
  return SERVICES.find(([pattern]) => pattern.test(api?.baseUrl ?? ''))?.[1] ?? 'source';
}

export function getSuggestionText(suggestion: Suggestion): string {
  // General suggestions carry no source name, and their texts take no parameter.
  if (suggestion.sourceName === undefined) return t(`chat.suggestions.${suggestion.kind}`);
  return t(`chat.suggestions.${suggestion.kind}`, { source: suggestion.sourceName });
}
