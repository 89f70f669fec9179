const IMAGE = 'png jpg jpeg gif webp svg bmp ico avif';
const MARKDOWN = 'md markdown';
const JSON_FILES = 'json';
const CODE =
  'ts tsx mts cts js jsx mjs cjs vue svelte css scss sass less html htm xml yaml yml toml ini py rb php java kt kts ' +
  'swift go rs c h cc cpp hpp cs m mm scala dart lua r jl pl ex exs erl hs clj sql graphql gql proto sh bash zsh fish ' +
  'ps1 bat cmd tf gradle cmake diff patch jsonl jsonc ipynb';
const TEXT = 'txt log csv tsv env conf cfg properties lock rst tex srt vtt eml';
const PDF = 'pdf';
/** No preview, but a path that ends so is a file's. */
const OTHER = 'doc docx xls xlsx xlsm ppt pptx odt ods odp rtf zip tar gz 7z rar mp3 wav mp4 mov webm epub sqlite db';

export type FilePreviewKind = 'image' | 'markdown' | 'json' | 'code' | 'text' | 'pdf';

export interface FilePreviewType {
  type: FilePreviewKind | null;
  canPreview: boolean;
}

const PREVIEWS: readonly (readonly [FilePreviewKind, ReadonlySet<string>])[] = [
  ['image', new Set(IMAGE.split(' '))],
  ['markdown', new Set(MARKDOWN.split(' '))],
  ['json', new Set(JSON_FILES.split(' '))],
  ['code', new Set(CODE.split(' '))],
  ['text', new Set(TEXT.split(' '))],
  ['pdf', new Set(PDF.split(' '))],
];

/** For a regular expression; the longest first, so that "ts" does not end a path in "tsx". */
export const KNOWN_EXTENSIONS = [IMAGE, MARKDOWN, JSON_FILES, CODE, TEXT, PDF, OTHER]
  .join(' ')
  .split(' ')
  .sort((a, b) => b.length - a.length)
  .join('|');

/** Lower case, without the dot; empty for names such as ".env". */
export function getFileExtension(path: string): string {
  const name = path.slice(path.lastIndexOf('/') + 1);
  const dot = name.lastIndexOf('.');
  return dot > 0 ? name.slice(dot + 1).toLowerCase() : '';
}

/** How the window can show a file itself. */
export function getFilePreviewType(path: string): FilePreviewType {
  const extension = getFileExtension(path);
  const type = PREVIEWS.find(([, extensions]) => extensions.has(extension))?.[0] ?? null;
  return { type, canPreview: type !== null };
}
