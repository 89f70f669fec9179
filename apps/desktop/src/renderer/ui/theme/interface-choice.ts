import { useSyncExternalStore } from 'react';

/** How the windows on this computer look, besides their colours. */
export interface InterfaceChoice {
  font: 'inter' | 'system';
  /** "system" goes by the setting of the operating system. */
  motion: 'system' | 'full' | 'reduced';
  /** Logos of model providers beside their models. */
  connectionIcons: 'shown' | 'hidden';
}

/** The first value of each applies to whoever never chose. */
const VALUES: { readonly [Key in keyof InterfaceChoice]: readonly InterfaceChoice[Key][] } = {
  font: ['inter', 'system'],
  motion: ['system', 'full', 'reduced'],
  connectionIcons: ['shown', 'hidden'],
};

const STORAGE_PREFIX = 'orvik-interface-';

const listeners = new Set<() => void>();

/** Every page calls this before its first render: the style sheet goes by attributes of the root. */
export function setupInterface(): void {
  apply();
  // Another window has changed it.
  window.addEventListener('storage', ({ key }) => {
    if (key?.startsWith(STORAGE_PREFIX)) apply();
  });
}

export function useInterfaceChoice<Key extends keyof InterfaceChoice>(
  key: Key,
): [InterfaceChoice[Key], (value: InterfaceChoice[Key]) => void] {
  const value = useSyncExternalStore(subscribe, () => read(key));
  const change = (next: InterfaceChoice[Key]) => {
    localStorage.setItem(STORAGE_PREFIX + key, next);
    apply();
  };
  return [value, change];
}

export function prefersReducedMotion(): boolean {
  const motion = read('motion');
  return motion === 'system' ? matchMedia('(prefers-reduced-motion: reduce)').matches : motion === 'reduced';
}

function read<Key extends keyof InterfaceChoice>(key: Key): InterfaceChoice[Key] {
  const stored = localStorage.getItem(STORAGE_PREFIX + key);
  const values = VALUES[key];
  const [usual] = values;
  const found = values.find((value) => value === stored) ?? usual;
  if (found === undefined) throw new Error(`No value for ${key}`);
  return found;
}

function apply(): void {
  const { dataset } = document.documentElement;
  dataset.font = read('font');
  dataset.motion = read('motion');
  dataset.connectionIcons = read('connectionIcons');
  for (const listener of listeners) listener();
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
