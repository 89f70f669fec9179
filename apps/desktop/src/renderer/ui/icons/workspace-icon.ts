import type { Workspace } from '@orvik/shared/config/stored-config';
import { useEffect, useState } from 'react';
import { bridge } from '../bridge.ts';
import { svgToDataUrl } from './icon-value.ts';

interface IconOwner extends Pick<Workspace, 'id'> {
  iconUrl?: string | undefined;
}

/** Images read from files, by workspace, with the address that each was read for. */
const cache = new Map<string, { sourceUrl: string; dataUrl: string }>();

export function useWorkspaceIcon(workspace: IconOwner | null | undefined): string | undefined {
  const id = workspace?.id;
  const iconUrl = workspace?.iconUrl;
  const known = id === undefined ? undefined : getKnownIcon({ id, iconUrl });
  const [read, setRead] = useState<{ id: string; iconUrl: string; icon: string | undefined }>();
  useEffect(() => {
    // A known icon needs no read; this also ends the work once a read has filled the cache.
    if (id === undefined || !iconUrl || known) return;
    let isCurrent = true;
    void readIcon({ id, iconUrl }).then((icon) => isCurrent && setRead({ id, iconUrl, icon }));
    return () => {
      isCurrent = false;
    };
  }, [id, iconUrl, known]);
  // A finished read counts only for the id and address it was made for, so a switch of workspace
  // doesn't show the previous icon meanwhile.
  return known ?? (read?.id === id && read?.iconUrl === iconUrl ? read?.icon : undefined);
}

/** By workspace id; those without an icon are absent. */
export function useWorkspaceIcons(workspaces: readonly IconOwner[]): ReadonlyMap<string, string> {
  // The first render already has the web addresses and cached images. The effect depends on the
  // array itself, so callers should pass the same array between renders: a new one starts another
  // pass.
  const [icons, setIcons] = useState(() => collect(workspaces.map((each) => [each.id, getKnownIcon(each)])));
  useEffect(() => {
    let isCurrent = true;
    const readAll = async () => {
      const entries: [string, string | undefined][] = [];
      for (const workspace of workspaces) {
        entries.push([workspace.id, getKnownIcon(workspace) ?? (await readIcon(workspace))]);
        // A newer list or an unmount ends the pass here; images read so far stay in the cache.
        if (!isCurrent) return;
      }
      setIcons(collect(entries));
    };
    void readAll();
    return () => {
      isCurrent = false;
    };
  }, [workspaces]);
  return icons;
}

function collect(entries: [string, string | undefined][]): ReadonlyMap<string, string> {
  return new Map(entries.flatMap(([id, icon]) => (icon ? [[id, icon] as const] : [])));
}

function getKnownIcon({ id, iconUrl }: IconOwner): string | undefined {
  if (!iconUrl) return undefined;
  if (/^https?:/.test(iconUrl)) return iconUrl;
  const cached = cache.get(id);
  // Each workspace has one entry, so a changed address misses and the next read replaces it.
  return cached?.sourceUrl === iconUrl ? cached.dataUrl : undefined;
}

async function readIcon({ id, iconUrl }: IconOwner): Promise<string | undefined> {
  if (!iconUrl?.startsWith('file://')) return undefined;
  const name = iconUrl.replace(/\?.*$/, '').split('/').at(-1) ?? '';
  try {
    const image = await bridge().readWorkspaceImage(id, name);
    if (!image) return undefined;
    const dataUrl = name.endsWith('.svg') ? svgToDataUrl(image) : image;
    cache.set(id, { sourceUrl: iconUrl, dataUrl });
    return dataUrl;
  } catch (error) {
    // The failure isn't cached: the caller gets undefined, and a later call tries again.
    console.error(`Failed to load icon for workspace ${id}:`, error);
  }
}
