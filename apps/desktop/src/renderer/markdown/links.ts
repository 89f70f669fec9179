import { KNOWN_EXTENSIONS } from './file-types.ts';

export type LinkTarget = { type: 'url'; url: string } | { type: 'file'; path: string };

/** What a link of an answer leads to; undefined for what a click must not open. */
export function readLinkTarget(href: string): LinkTarget | undefined {
  const target = href.trim();
  if (/^(?:https?|mailto):/i.test(target)) return { type: 'url', url: target };
  if (/^www\.[^/]/i.test(target)) return { type: 'url', url: `http://${target}` };
  const path = readPath(target);
  return path === undefined ? undefined : { type: 'file', path };
}

const ABSOLUTE_PATH = /^(?:~?\/|\\\\|[a-z]:[\\/])/i;
const RELATIVE_PATH = new RegExp(String.raw`^(?:\.{1,2}/|[^\s:/\\]+/)*[^:/\\]+\.(?:${KNOWN_EXTENSIONS})$`, 'i');
/** Models name the line behind the path. */
const LINE = /(?:#[^/]*|:\d+(?:[-:]\d+)?)$/;

function readPath(target: string): string | undefined {
  // Two slashes remain of a share on the network, one of other files.
  const local = target
    .replace(/%5C/gi, '\\')
    .replace(/^file:(?:\/\/(?:localhost)?(?=\/))?/i, '')
    .replace(/^\/(?=[a-z]:[\\/])/i, '');
  const encoded = local.replace(LINE, '');
  if (!ABSOLUTE_PATH.test(encoded) && !RELATIVE_PATH.test(encoded)) return undefined;
  try {
    return decodeURIComponent(encoded);
  } catch {
    // A name with a percent sign that nobody has encoded.
    return encoded;
  }
}

/** Keeps an address if the page may carry it; what it loads by itself must not come from other computers' shares. */
export function transformUrl(url: string, attribute: string): string | undefined {
  const target = url.trim();
  if (attribute === 'href') return target.startsWith('#') || readLinkTarget(target) ? target : undefined;
  if (/^(?:https?:|blob:|data:image\/)/i.test(target)) return target;
  const path = readPath(target)?.replaceAll('\\', '/');
  if (path === undefined || !/^(?:\/(?!\/)|[a-z]:)/i.test(path)) return undefined;
  // Behind a "/..", two slashes would come to begin the path, which names a share.
  const local = path.replace(/\/+/g, '/').replace(/^\//, '');
  return `file:///${encodeURI(local.toWellFormed()).replace(/[#?]/g, encodeURIComponent)}`;
}
