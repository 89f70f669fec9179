import type { LoadedSkill } from '@orvik/shared/ports/skills';
import type { LoadedSource } from '@orvik/shared/ports/sources';
import { bridge } from '../bridge.ts';
import { FALLBACK_ICON, type IconValue, loadWorkspaceIcon, readIconValue } from './icon-value.ts';

/** One look-up for each key, shared by all who ask while it runs. A failed one is tried again. */
class LookUps<Value> {
  readonly #values = new Map<string, Promise<Value>>();

  get(key: string, look: () => Promise<Value>): Promise<Value> {
    const known = this.#values.get(key);
    if (known) return known;
    const value = look();
    this.#values.set(key, value);
    value.catch(() => this.#values.delete(key));
    return value;
  }
}

const sourceIcons = new LookUps<IconValue>();
const skillIcons = new LookUps<IconValue>();
const logos = new LookUps<string | null>();

export function resolveSourceIcon({ config }: LoadedSource, workspaceId: string): Promise<IconValue> {
  return sourceIcons.get(`${workspaceId}:${config.slug}:${config.icon ?? ''}`, async () => {
    const folder = `sources/${config.slug}`;
    const own = readIconValue(config.icon) ?? (await loadWorkspaceIcon(workspaceId, iconPaths(folder, config.icon)));
    if (own) return own;
    const logo = await resolveSourceLogo(config);
    return logo ? { kind: 'file', value: logo } : FALLBACK_ICON;
  });
}

export function resolveSkillIcon(skill: LoadedSkill, workspaceId: string): Promise<IconValue> {
  const { icon } = skill.metadata;
  return skillIcons.get(`${workspaceId}:${skill.source}:${skill.slug}:${icon ?? ''}`, async () => {
    const own = readIconValue(icon);
    if (own) return own;
    const file = icon ?? skill.iconPath?.split(/[\\/]/).at(-1);
    // Other skills lie outside the workspace, whose images alone can be read.
    const paths = skill.source === 'workspace' ? iconPaths(`skills/${skill.slug}`, file) : [];
    return (await loadWorkspaceIcon(workspaceId, paths)) ?? FALLBACK_ICON;
  });
}

/** The service's logo, found by its address; null when there is none. */
function resolveSourceLogo(config: LoadedSource['config']): Promise<string | null> {
  const url = config.type === 'mcp' ? config.mcp?.url : config.api?.baseUrl;
  if (!url) return Promise.resolve(null);
  return logos.get(`${url}:${config.provider || config.slug}`, async () => {
    try {
      return await bridge().getLogoUrl(url, config.provider || config.slug);
    } catch (error) {
      console.error('[IconCache] Failed to resolve logo URL:', error);
      return null;
    }
  });
}

/** A value names a file of the folder; without one its icon has a fixed name. */
function iconPaths(folder: string, value: string | undefined): string[] {
  if (value) return [`${folder}/${value.replace(/^\.\//, '')}`];
  return [`${folder}/icon.svg`, `${folder}/icon.png`];
}
