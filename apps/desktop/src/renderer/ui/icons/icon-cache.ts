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

/** Where the icon of a thing of the workspace may come from. */
export interface EntityIconOrigin {
  workspaceId: string;
  entityType: 'source' | 'skill' | 'project' | 'plugin';
  identifier: string;
  /** An emoji, a web address, or the name of a file in `iconDir`. */
  iconValue?: string | undefined;
  /** In the workspace's folder. Without a value, the icon there has a fixed name. */
  iconDir?: string | undefined;
}

const icons = new LookUps<IconValue>();
const logos = new LookUps<string | null>();

export function resolveEntityIcon(origin: EntityIconOrigin): Promise<IconValue> {
  const { workspaceId, entityType, identifier, iconValue, iconDir } = origin;
  return icons.get([entityType, workspaceId, identifier, iconValue].join(':'), async () => {
    const value = readIconValue(iconValue);
    if (value || !iconDir) return value ?? FALLBACK_ICON;
    const names = iconValue ? [iconValue.replace(/^\.\//, '')] : ['icon.svg', 'icon.png'];
    const paths = names.map((name) => `${iconDir}/${name}`);
    return (await loadWorkspaceIcon(workspaceId, paths)) ?? FALLBACK_ICON;
  });
}

export async function resolveSourceIcon({ config }: LoadedSource, workspaceId: string): Promise<IconValue> {
  const own = await resolveEntityIcon({
    workspaceId,
    entityType: 'source',
    identifier: config.slug,
    iconValue: config.icon,
    iconDir: `sources/${config.slug}`,
  });
  if (own.kind !== 'fallback') return own;
  const logo = await resolveSourceLogo(config);
  return logo ? { kind: 'file', value: logo } : own;
}

export function resolveSkillIcon(skill: LoadedSkill, workspaceId: string): Promise<IconValue> {
  return resolveEntityIcon({
    workspaceId,
    entityType: 'skill',
    identifier: `${skill.source}:${skill.slug}`,
    iconValue: skill.metadata.icon ?? skill.iconPath?.split(/[\\/]/).at(-1),
    // Other skills lie outside the workspace, whose images alone can be read.
    iconDir: skill.source === 'workspace' ? `skills/${skill.slug}` : undefined,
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
