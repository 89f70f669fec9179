import { appSettings } from '../config/app-settings.ts';

/** Of the application's own links, as its pages write them. */
const INTERNAL_DEEPLINK_SCHEME = 'orvikagents:';

const DANGEROUS_SCHEMES = new Map([
  ['javascript:', 'It would run script code.'],
  ['vbscript:', 'It would run script code.'],
  ['data:', 'It carries its own content, which may hold script code.'],
  ['blob:', 'It carries its own content, which may hold script code.'],
  ['file:', 'It would open a local file or program.'],
  ['about:', 'It opens an internal page of the browser.'],
  ['view-source:', 'It opens an internal page of the browser.'],
  ['jar:', 'It would open content from inside an archive.'],
  ['smb:', 'It could send your sign-in to a foreign server.'],
  ['ms-msdt:', 'It could start a program on this computer.'],
  ['search-ms:', 'It could show files of a foreign server as your own.'],
  ['ms-officecmd:', 'It could start a program on this computer.'],
]);

export type ExternalUrlClassification =
  | {
      kind: 'dangerous';
      reason: string;
      /** Set when the scheme is what was refused; lower-case, with its colon. */
      scheme?: string;
    }
  | { kind: 'internal-deeplink' }
  | { kind: 'safe-external' };

/** Whether a URL's protocol is the application's own. An installation beside another one also has its own scheme. */
export function isInternalScheme(protocol: string): boolean {
  return protocol === INTERNAL_DEEPLINK_SCHEME || protocol === `${appSettings.deepLinkScheme}:`;
}

/** Tells what may happen with a URL that something asks to open outside the application. */
export function classifyExternalUrl(url: unknown): ExternalUrlClassification {
  if (typeof url !== 'string' || !url.trim()) {
    return { kind: 'dangerous', reason: 'URL is empty or whitespace-only.' };
  }
  if (!URL.canParse(url.trim())) return { kind: 'dangerous', reason: 'URL is malformed and cannot be parsed.' };
  const scheme = new URL(url.trim()).protocol;
  const reason = DANGEROUS_SCHEMES.get(scheme);
  if (reason) return { kind: 'dangerous', reason, scheme };
  return { kind: isInternalScheme(scheme) ? 'internal-deeplink' : 'safe-external' };
}

/** The refusal of a dangerous URL; empty for any other. */
export function formatBlockedUrlError(classification: ExternalUrlClassification): string {
  if (classification.kind !== 'dangerous') return '';
  const { scheme, reason } = classification;
  return `URL blocked${scheme ? ` (${scheme})` : ''}. ${reason}`;
}
