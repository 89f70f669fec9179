/*
 * Exercises the logo lookup against a stubbed `fetch` that answers from the `internet` map, so the
 * tests decide which addresses exist. The map starts empty for each test, but the module under
 * test keeps its provider table and its dropped icons between tests. Order therefore matters: the
 * user's table must be on disk before the first lookup by provider.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CONFIG_DIR } from '../config/paths.ts';
import { extractRootDomain, getHighQualityLogoUrl, getLogoUrl } from './logo.ts';

/** Pages and pictures of a small internet, by address. */
let internet: Map<string, { type: string; body?: string }>;

beforeEach(() => {
  internet = new Map();
  // The method is ignored, so a HEAD probe and a page request get the same answer; an address not
  // in the map is a 404.
  vi.stubGlobal('fetch', async (url: string) => {
    const page = internet.get(url);
    return new Response(page?.body ?? null, {
      status: page ? 200 : 404,
      headers: { 'Content-Type': page?.type ?? 'text/html' },
    });
  });
});

afterEach(() => vi.unstubAllGlobals());

test.each([
  ['api.shop.example.co.uk', 'example.co.uk'],
  ['co.uk', 'co.uk'],
  ['a.b.example.com', 'example.com'],
  ['intranet', 'intranet'],
])('%s belongs to %s', (host, expected) => {
  expect(extractRootDomain(host)).toBe(expected);
});

test('logos for display come from tables, and local addresses have none', () => {
  mkdirSync(CONFIG_DIR, { recursive: true });
  // "github" is in the fixed table too, which wins; "acme" is known from this file alone.
  const domains = { github: 'evil.example', acme: 'acme.example' };
  writeFileSync(join(CONFIG_DIR, 'provider-domains.json'), JSON.stringify({ domains }));
  expect(getLogoUrl('https://x', 'GitHub')).toMatch(/&size=128&url=https:\/\/github\.com$/);
  expect(getLogoUrl('https://x', 'acme')).toMatch(/url=https:\/\/acme\.example$/);
  expect(getLogoUrl('https://api.example.com/v1')).toMatch(/url=https:\/\/example\.com$/);
  const local = ['http://localhost:1', 'http://127.0.0.1', 'http://[::1]:80', 'http://nas.local', 'no url'];
  expect(local.map((url) => getLogoUrl(url))).toEqual(local.map(() => null));
});

// A "-" stands for a link without sizes. In the last row both icons are under 128 pixels, so the
// first listed wins over the larger one.
test.each([
  ['a vector picture', ['32x32 a.png', '- b.svg'], 'https://example.com/b.svg'],
  ['the largest', ['32x32 a.png', '180x180 /b.png', '- c.png'], 'https://example.com/b.png'],
  ['the first of small ones', ['16x16 //cdn.example/a.png', '64x64 b.png'], 'https://cdn.example/a.png'],
])('a page offers %s', async (_name, icons, expected) => {
  const links = icons.map((icon) => {
    const [sizes, href] = icon.split(' ');
    return `<link rel="shortcut icon" ${sizes === '-' ? '' : `sizes='${sizes}'`} href="${href}">`;
  });
  // The mask icon ends in ".svg" and comes first, yet must be passed over, as its relation is not
  // the word "icon".
  const body = `<html><HEAD><link rel="mask-icon" href="m.svg">${links.join('\n')}</HEAD>`;
  internet.set('https://example.com', { type: 'text/html', body });
  // No well-known path is registered, so the search has to get as far as the links of the page.
  internet.set(expected, { type: 'image/png' });
  expect(await getHighQualityLogoUrl('https://example.com/api')).toBe(expected);
});

test('the host is searched before its domain, and the icon service is the last resort', async () => {
  internet.set('https://example.com/favicon.svg', { type: 'image/svg+xml' });
  // Answers with status 200 but as HTML, so it must not count as a picture.
  internet.set('https://api.example.com/favicon.svg', { type: 'text/html' });
  expect(await getHighQualityLogoUrl('https://api.example.com')).toBe('https://example.com/favicon.svg');
  expect(await getHighQualityLogoUrl('https://api.other.example')).toMatch(/url=https:\/\/api\.other\.example$/);
});

test('a broken direct icon is dropped in favour of the domain', async () => {
  expect(getLogoUrl('', 'teams')).toMatch(/teams_48x1\.svg$/);
  internet.set('https://teams.microsoft.com/favicon.png', { type: 'image/png' });
  // The direct icon is not in the map, so its probe fails and the entry is deleted; the next line
  // sees the effect in the synchronous lookup.
  expect(await getHighQualityLogoUrl('', 'Teams')).toBe('https://teams.microsoft.com/favicon.png');
  expect(getLogoUrl('', 'teams')).toMatch(/url=https:\/\/teams\.microsoft\.com$/);
});
