/*
 * Offers what can be mentioned, from two supplies: skills and sources are at hand and filtered on
 * the spot, files are searched for over the bridge. `search` stores the wanted filter, which
 * starts the effect; its answer is kept together with the filter that it belongs to. `getSections`
 * only combines what is there and starts no search itself, so the caller has to use both.
 */
import type { FileSearchResult } from '@orvik/shared/protocol/areas/files';
import { useEffect, useMemo, useState } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { SkillIcon, SourceIcon } from '../../ui/icons/EntityIcon.tsx';
import { MentionIcon } from './MentionIcon.tsx';
import { type Mentionables, toPathMention, toSkillMention } from './mentions.ts';
import { type MenuSection, rankFiles, searchSections } from './menu-search.ts';

const SEARCH_DELAY_MS = 100;

export interface MentionSections {
  getSections: (filter: string) => readonly MenuSection[];
  isSearching: boolean;
  /** Tell it what is looked for; undefined when the menu is closed. */
  search: (filter: string | undefined) => void;
}

/** What "@" offers: skills, sources, and the files of the folder that the agent works in. */
export function useMentionSections(mentionables: Mentionables, folder: string | undefined): MentionSections {
  const t = useT();
  const [files, setFiles] = useState<{ filter: string; found: readonly FileSearchResult[] }>();
  const [wanted, setWanted] = useState<string>();
  // With files found for "re" and "rea" wanted, this is true until the answer for "rea" is in.
  // Without a filter or a folder it is false, as nothing is searched.
  const isSearching = Boolean(wanted && folder) && files?.filter !== wanted;

  useEffect(() => {
    if (!wanted || !folder) return;
    // Clearing the timer can't call back a search that has already been sent. This flag drops its
    // late answer, which could otherwise replace that of a newer filter.
    let isCurrent = true;
    const show = (found: readonly FileSearchResult[]) => isCurrent && setFiles({ filter: wanted, found });
    // Each new filter starts the wait again, so a word typed quickly is searched for once, not
    // letter by letter.
    const timer = setTimeout(() => {
      bridge()
        .searchFiles(folder, wanted)
        .then(show, (error) => {
          console.error('[Composer] Failed to search files:', error);
          // A failure counts as an answer with no files; otherwise `isSearching` would stay true
          // for this filter.
          show([]);
        });
    }, SEARCH_DELAY_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [wanted, folder]);

  // Kept only as long as the caller passes the same `mentionables` object; a new one on each
  // render would rebuild every entry.
  const named = useMemo<MenuSection[]>(() => {
    const { skills, sources, workspaceId } = mentionables;
    return [
      {
        id: 'skills',
        label: t('sidebar.skills'),
        items: skills.map((skill) => ({
          id: skill.slug,
          type: 'skill',
          label: skill.metadata.name,
          description: skill.metadata.description,
          icon: <SkillIcon skill={skill} workspaceId={workspaceId} />,
          mention: toSkillMention(skill, workspaceId),
        })),
      },
      {
        id: 'sources',
        label: t('sidebar.sources'),
        items: sources.map((source) => ({
          id: source.config.slug,
          type: 'source',
          label: source.config.name,
          description: source.config.tagline,
          icon: <SourceIcon source={source} workspaceId={workspaceId} />,
          mention: `[source:${source.config.slug}]`,
        })),
      },
    ];
  }, [mentionables, t]);

  const getSections = (filter: string) => {
    // Files need a filter, so before anything is typed only skills and sources are offered.
    if (!filter) return named.filter(({ items }) => items.length > 0);
    // Those found before stay in view until the new ones are there, as far as they still fit: Enter may come first.
    const items = rankFiles(files?.found ?? [], filter).map((entry) => {
      const type = entry.type === 'folder' ? 'folder' : 'file';
      // Both the icon and the mention need a path; the label stands in where an entry has none.
      const path = entry.path ?? entry.label;
      return {
        ...entry,
        icon: <MentionIcon mention={{ type, id: path }} {...mentionables} />,
        mention: toPathMention(type, path),
      };
    });
    const found = items.length > 0 ? [{ id: 'files', label: t('commands.filesSection'), items }] : [];
    return [...searchSections(named, filter, t('commands.resultsSection')), ...found];
  };
  return { getSections, isSearching, search: setWanted };
}
