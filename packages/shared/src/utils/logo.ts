/*
 * Finds a logo address for a service in two ways: `getLogoUrl` answers at once from tables,
 * `getHighQualityLogoUrl` sends requests to see which pictures exist. Both try a direct icon
 * first, then the domain of a known provider, then the host of the service URL. Both fall back on
 * an address of the favicon service, which is not itself requested here. They share the icon map,
 * so an entry dropped by the asynchronous search is gone for the synchronous one too.
 */
import { join } from 'node:path';
import { appSettings } from '../config/app-settings.ts';
import { CONFIG_DIR } from '../config/paths.ts';
import { debug } from './debug.ts';
import { readJsonObject } from './files.ts';

interface Favicon {
  /** Absolute. */
  href: string;
  /** "32x32" or "any"; null without the attribute. */
  sizes: string | null;
}

/** For services whose own domains answer with a logo of the whole suite. A broken one is dropped until the next start. */
const PROVIDER_ICON_URLS = new Map([
  ['docs', 'https://www.gstatic.com/images/branding/product/2x/docs_2020q4_48dp.png'],
  ['sheets', 'https://www.gstatic.com/images/branding/product/2x/sheets_2020q4_48dp.png'],
  ['outlook', officeIcon('outlook')],
  ['microsoft-calendar', officeIcon('outlook')],
  ['teams', officeIcon('teams')],
  ['sharepoint', officeIcon('sharepoint')],
]);

/**
 * Keys are in lower case because lookups lower-case the name. Services with a direct icon are
 * listed too, for when that icon has been dropped.
 */
const STATIC_PROVIDER_DOMAINS: [provider: string, domain: string][] = [
  ['gmail', 'mail.google.com'],
  ['google-calendar', 'calendar.google.com'],
  ['calendar', 'calendar.google.com'],
  ['google-drive', 'drive.google.com'],
  ['drive', 'drive.google.com'],
  ['google-docs', 'docs.google.com'],
  ['google-sheets', 'sheets.google.com'],
  ['outlook', 'outlook.com'],
  ['microsoft-calendar', 'outlook.com'],
  ['onedrive', 'onedrive.com'],
  ['teams', 'teams.microsoft.com'],
  ['sharepoint', 'sharepoint.com'],
  ['github', 'github.com'],
  ['linear', 'linear.app'],
  ['slack', 'slack.com'],
  ['notion', 'notion.com'],
];

/**
 * Tried in this order, and the first that answers as a picture wins, before any link in the page
 * is looked at.
 */
const HIGH_RES_FAVICON_PATHS = [
  '/favicon.svg',
  '/apple-touch-icon.png',
  '/favicon.png',
  '/android-chrome-512x512.png',
  '/fluidicon.png',
  '/icon.svg',
];

const TWO_PART_SUFFIXES = new Set(['co.uk', 'com.au', 'co.nz', 'co.jp', 'com.br', 'co.in']);

/**
 * Filled by the first provider lookup and then kept, so later changes to the user's file show only
 * after a restart.
 */
let providerDomains: Map<string, string> | undefined;

function officeIcon(product: string): string {
  return `https://res-1.cdn.office.net/files/fabric-cdn-prod_20230815.002/assets/brand-icons/product/svg/${product}_48x1.svg`;
}

/** A logo for display, from tables alone. */
export function getLogoUrl(serviceUrl: string, provider?: string): string | null {
  const icon = provider && PROVIDER_ICON_URLS.get(provider.toLowerCase());
  if (icon) return icon;
  const domain = provider && getProviderDomain(provider);
  // Used whole, not cut to its root: "mail.google.com" and "drive.google.com" would otherwise both
  // end as "google.com" and share a logo.
  if (domain) return faviconServiceUrl(domain);
  const host = publicHost(serviceUrl);
  return host && faviconServiceUrl(extractRootDomain(host));
}

/** Searches the service's own pages for the best logo. Asked once, when a source without an icon is created. */
export async function getHighQualityLogoUrl(serviceUrl: string, provider?: string): Promise<string | null> {
  const key = provider?.toLowerCase();
  const icon = key && PROVIDER_ICON_URLS.get(key);
  if (icon) {
    if (await isImageUrl(icon)) return icon;
    // Later calls with this provider skip the probe and go on to its domain, as does `getLogoUrl`.
    PROVIDER_ICON_URLS.delete(key);
    debug(`[logo] Direct icon URL broken for "${provider}", falling back to favicon API`);
  }
  const domain = key && getProviderDomain(key);
  // A known domain replaces the service URL altogether. It is made a URL so that it passes through
  // the same check for local hosts.
  const host = publicHost(domain ? `https://${domain}` : serviceUrl);
  if (!host) return null;
  // The more specific host goes first: "api.example.com", then "example.com". The set keeps a host
  // that is its own root from being searched twice.
  for (const candidate of new Set([host, extractRootDomain(host)])) {
    const logo = await findLogo(candidate);
    if (logo) return logo;
  }
  return faviconServiceUrl(host);
}

/** The main domain of a known service; a user's own table adds to the fixed one. */
function getProviderDomain(provider: string): string | undefined {
  // Where a key occurs twice the later pair wins, so the fixed table comes last and a user's entry
  // cannot replace it. The user's keys are taken as written and must be in lower case to be found.
  providerDomains ??= new Map([...readCachedDomains(), ...STATIC_PROVIDER_DOMAINS]);
  return providerDomains.get(provider.toLowerCase());
}

function readCachedDomains(): [string, string][] {
  const { domains }: { domains?: unknown } = readJsonObject(join(CONFIG_DIR, 'provider-domains.json')) ?? {};
  return Object.entries(domains ?? {}).filter((entry): entry is [string, string] => typeof entry[1] === 'string');
}

/** The host of a URL; null for what only this machine or network knows. */
function publicHost(url: string): string | null {
  const host = URL.canParse(url) ? new URL(url).hostname : '';
  // The hostname of an IPv6 address keeps its brackets, hence the test for "[". Digits and dots
  // alone mean an IPv4 address, which has no domain to look up.
  const isLocal = host === 'localhost' || host.endsWith('.local') || host.startsWith('[') || /^[\d.]+$/.test(host);
  return host && !isLocal ? host : null;
}

/** The registrable part of a host name. */
export function extractRootDomain(host: string): string {
  const labels = host.split('.');
  // "api.shop.example.co.uk" ends in a listed suffix and keeps three labels, "example.co.uk";
  // "a.b.example.com" keeps two. A host with fewer labels comes back whole.
  return labels.slice(TWO_PART_SUFFIXES.has(labels.slice(-2).join('.')) ? -3 : -2).join('.');
}

function faviconServiceUrl(domain: string): string {
  return `${appSettings.faviconService}128&url=https://${domain}`;
}

async function findLogo(domain: string): Promise<string | null> {
  const origin = `https://${domain}`;
  for (const path of HIGH_RES_FAVICON_PATHS) {
    if (await isImageUrl(origin + path)) return origin + path;
  }
  const best = pickBestFavicon(await fetchFavicons(origin));
  // A page may link to a picture that does not exist, so the choice is probed as well; if that
  // fails, this domain yields nothing.
  return best && (await isImageUrl(best)) ? best : null;
}

async function isImageUrl(url: string): Promise<boolean> {
  try {
    const response = await fetch(url, { method: 'HEAD' });
    // The status alone is not enough: many sites answer unknown paths with an HTML page and status
    // 200.
    return response.ok && (response.headers.get('content-type') ?? '').startsWith('image/');
  } catch {
    return false;
  }
}

async function fetchFavicons(origin: string): Promise<Favicon[]> {
  try {
    const response = await fetch(origin, { headers: { 'User-Agent': 'Mozilla/5.0' } });
    return response.ok ? parseFavicons(await response.text(), origin) : [];
  } catch {
    return [];
  }
}

function parseFavicons(html: string, origin: string): Favicon[] {
  const head = /<head\b[^>]*>([\s\S]*?)<\/head>/i.exec(html)?.[1] ?? '';
  return [...head.matchAll(/<link\b[^>]*>/gi)].flatMap(([tag]) => {
    const href = readAttribute(tag, 'href');
    // `rel` is a list of words, so "shortcut icon" counts while "mask-icon" does not.
    const relations = readAttribute(tag, 'rel')?.toLowerCase().split(/\s+/) ?? [];
    if (!href || !(relations.includes('icon') || relations.includes('apple-touch-icon'))) return [];
    return [{ href: absoluteUrl(href, origin), sizes: readAttribute(tag, 'sizes') }];
  });
}

function readAttribute(tag: string, name: string): string | null {
  // The leading space keeps "data-href" from being read as "href", and the value ends at the same
  // kind of quote that opened it. Unquoted values give null.
  return new RegExp(`\\s${name}\\s*=\\s*(["'])(.*?)\\1`, 'i').exec(tag)?.[2] ?? null;
}

function absoluteUrl(href: string, origin: string): string {
  // Must come before the last line, which would treat "//cdn.example/a.png" as a path on the
  // origin.
  if (href.startsWith('//')) return `https:${href}`;
  if (href.startsWith('http')) return href;
  return `${origin}/${href.replace(/^\//, '')}`;
}

/** A vector picture, else the largest of at least 128 pixels, else the first. */
function pickBestFavicon(favicons: Favicon[]): string | null {
  const vector = favicons.find(({ href }) => href.endsWith('.svg'));
  if (vector) return vector.href;
  // Only the first size counts, so "16x16 32x32" is 16 wide; "any" or no size is 0.
  const width = ({ sizes }: Favicon) => Number(/(\d+)x\d+/i.exec(sizes ?? '')?.[1] ?? 0);
  const [largest] = favicons.toSorted((a, b) => width(b) - width(a));
  // Widths 32, 180 and 0 give the 180 one; 16 and 64 give the 16 one if it was listed first.
  // Sorting made a copy, so `favicons` is still in page order.
  return (largest && width(largest) >= 128 ? largest : favicons[0])?.href ?? null;
}
