import { LinkifyIt } from 'linkify-it';
import { KNOWN_EXTENSIONS } from './file-types.ts';
import { normalizeSource } from './normalize-source.ts';
import { findCodeRanges, findLinkRanges, isInRanges } from './source-ranges.ts';

interface LinkCandidate {
  start: number;
  end: number;
  type: 'url' | 'file';
  target: string;
  text: string;
}

/** Writes bare web addresses and paths of files as links. */
export function autoLinkMarkdown(markdown: string): string {
  const source = normalizeSource(markdown);
  detector ??= createDetector();
  const mayHaveLinks = WEB_SCHEME.test(source) || detector.test(source);
  if (!mayHaveLinks && !POSIX_PATH.test(source) && !WINDOWS_PATH.test(source)) return source;
  const candidates = findCandidates(source, detector);
  if (candidates.length === 0) return source;

  const kept = [...findCodeRanges(source), ...findLinkRanges(source)];
  let linked = '';
  let end = 0;
  for (const candidate of candidates) {
    if (isInRanges(candidate.start, kept)) continue;
    const target = candidate.type === 'file' ? encodePath(candidate.target) : candidate.target;
    linked += `${source.slice(end, candidate.start)}[${escapeText(candidate.text)}](${target})`;
    end = candidate.end;
  }
  return linked + source.slice(end);
}

let detector: LinkifyIt | undefined;

/** Without a scheme, only what cannot be a file name or the seam of two sentences. */
const BARE_DOMAINS = 'com org net edu gov io dev ai app co cn hk tw jp kr uk de fr eu nl ch ca au nz info biz'.split(
  ' ',
);

function createDetector(): LinkifyIt {
  return new LinkifyIt({ fuzzyLink: true, fuzzyEmail: false, tlds: BARE_DOMAINS })
    .add('ftp:', null)
    .add('mailto:', null)
    .add('//', null);
}

/** Chinese text has no blank before an address, and the detector wants one. */
const WEB_SCHEME = /(?<!\w)https?:(?=\/\/)/i;

/** Ends a sentence, an address or a path in Chinese and Japanese text. */
const WIDE_PUNCTUATION = '。，、；：！？（）【】《》「」『』“”‘’…';

const ADDRESS_END = new RegExp(String.raw`[${WIDE_PUNCTUATION}]|\*\*`);

// What follows the extension must not belong to the name: "a.md.bak", but "a.md."
const NAME_END = String.raw`\.(?:${KNOWN_EXTENSIONS})(?![\w-]|\.\w)`;
// Chinese letters may stand right before a path, but also in a longer one: "docs/文件/a.md".
const POSIX_PATH = new RegExp(
  String.raw`(?=~?/)(?<![\w.~/\\@-]|/[^\s/${WIDE_PUNCTUATION}]{1,100})~?/(?!/)[^\s<>"'\`|*?${WIDE_PUNCTUATION}]{0,1000}?${NAME_END}`,
  'i',
);
// Blanks are common in these paths; a name of more than four words is more likely the rest of the sentence.
const WORD = String.raw`[^\s\\/<>:"|?*\`${WIDE_PUNCTUATION}]{1,250}`;
const WINDOWS_PATH = new RegExp(
  String.raw`(?:(?<!\w)[a-z]:[\\/]|(?<![\w\\])\\\\${WORD}[\\/])(?:${WORD}(?: ${WORD}){0,3}[\\/])*${WORD}?(?: ${WORD}?){0,3}?${NAME_END}`,
  'i',
);

function findCandidates(source: string, links: LinkifyIt): LinkCandidate[] {
  const bare = (links.match(source) ?? []).filter(({ schema }) => !schema);
  const urls = [
    ...bare.map(({ index, raw, url }) => ({ index, raw, scheme: url.slice(0, url.length - raw.length) })),
    ...[...source.matchAll(new RegExp(WEB_SCHEME, 'gi'))].map(({ index, 0: scheme }) => {
      const length = links.testSchemaAt(source, scheme.toLowerCase(), index + scheme.length);
      return { index, raw: length ? source.slice(index, index + scheme.length + length) : '', scheme: '' };
    }),
  ].flatMap(({ index, raw, scheme }): LinkCandidate[] => {
    // The detector takes what follows for a part of the address, also the marks of bold text around it.
    const text = raw.split(ADDRESS_END, 1)[0]?.replace(/[*_~]+$/, '');
    return text ? [{ start: index, end: index + text.length, type: 'url', target: scheme + text, text }] : [];
  });
  const files = [POSIX_PATH, WINDOWS_PATH].flatMap((pattern) =>
    [...source.matchAll(new RegExp(pattern, 'gi'))].map(
      ({ index, 0: path }): LinkCandidate => ({
        start: index,
        end: index + path.length,
        type: 'file',
        target: path,
        text: path,
      }),
    ),
  );
  const found = [...urls, ...files].sort((a, b) => a.start - b.start);
  let end = 0;
  return found.filter((candidate) => {
    if (candidate.start < end) return false;
    end = candidate.end;
    return true;
  });
}

/** A share on the network gets a scheme, or its target would read as an address without one. */
function encodePath(path: string): string {
  const slashed = path.replaceAll('\\', '/').toWellFormed();
  const encoded = encodeURI(slashed).replace(/[#?()]/g, (char) => `%${char.charCodeAt(0).toString(16).toUpperCase()}`);
  return slashed.startsWith('//') ? `file:${encoded}` : encoded;
}

/** Names such as `__init__.py` are no emphasis. */
function escapeText(text: string): string {
  return text.replace(/[\\`*_[\]<&$~]/g, '\\$&');
}
