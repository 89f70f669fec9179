/** The colours that a window had last: the next one shows them until it has the chosen theme from the host. */
export interface KeptTheme {
  /** What was wanted; the theme may exist in one form only. */
  wantsDark: boolean;
  isDark: boolean;
  css: string;
}

const KEY = 'orvik-kept-theme';

/** Undefined when there is none for this mode. The page's first script reads the same. */
export function readKeptTheme(wantsDark: boolean): KeptTheme | undefined {
  try {
    const kept: KeptTheme | null = JSON.parse(localStorage.getItem(KEY) ?? 'null');
    return kept?.wantsDark === wantsDark ? kept : undefined;
  } catch {
    return undefined;
  }
}

export function keepTheme(theme: KeptTheme): void {
  localStorage.setItem(KEY, JSON.stringify(theme));
  // The host reads the window's address: before there is a page, it paints the window itself.
  const [, background] = /--surface-navigator: (#[0-9a-f]{6})/.exec(theme.css) ?? [];
  if (background) history.replaceState(null, '', `?${withBackground(location.search, background)}`);
}

export function withBackground(query: string, background: string | null): string {
  const params = new URLSearchParams(query);
  if (background) params.set('background', background);
  return params.toString();
}
