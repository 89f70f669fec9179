import type { DesktopApi } from '../../shared/desktop-api.ts';

declare global {
  interface Window {
    /** Put there before the page runs. */
    desktopAPI?: DesktopApi;
  }
}

let api: DesktopApi | undefined;

/**
 * Everything outside the page: `bridge().getSessions()`. Calls reject with the server's message; listeners (`on...`)
 * return the function that ends them.
 */
export function bridge(): DesktopApi {
  api ??= window.desktopAPI;
  if (!api) throw new Error('The page was opened outside the application');
  return api;
}

/** Puts something else in the place of the application, for tests; undefined brings it back. */
export function replaceBridge(replacement: DesktopApi | undefined): void {
  api = replacement;
}
