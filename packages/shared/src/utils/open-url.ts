import open from 'open';

type Opener = (url: string) => Promise<unknown>;

let desktopOpener: Opener | undefined;

/** Lets the desktop shell open URLs of this process. */
export function setDesktopOpener(opener: Opener): void {
  desktopOpener = opener;
}

/**
 * Opens a web address in the user's browser. Any other scheme is refused: the address may come from a remote server, and
 * openers start local programs for some.
 */
export async function openUrl(url: string): Promise<void> {
  const protocol = URL.canParse(url) ? new URL(url).protocol : 'none';
  if (protocol !== 'http:' && protocol !== 'https:') {
    throw new Error(`Only web addresses can be opened, not one with the scheme "${protocol}"`);
  }
  const { href } = new URL(url);
  try {
    if (desktopOpener) return void (await desktopOpener(href));
  } catch {
    // The system's own opener may still work.
  }
  await open(href);
}
