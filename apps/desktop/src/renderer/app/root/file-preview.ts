/*
 * Decides from a file's type, path and text which overlay suits it, without reading or drawing
 * anything. Plain text is shown as code, markdown is set apart by whether it is a plan, and JSON
 * falls back to code when it can't be parsed.
 */
import { parseJson } from '../../markdown/blocks/deep-parse-json.ts';

export interface FilePreviewState {
  type: 'image' | 'pdf' | 'code' | 'text' | 'markdown' | 'json';
  filePath: string;
  content?: string | undefined;
  /** Of code. */
  language?: string | undefined;
  error?: string | undefined;
}

/** Which overlay shows a file, and with what. */
export type FilePreview =
  | { overlay: 'image' }
  | { overlay: 'code'; content: string; language: string | undefined; error: string | undefined }
  | { overlay: 'document'; content: string; variant: 'plan' | 'response' }
  | { overlay: 'json'; title: string; data: unknown; error: string | undefined };

/** Null for a file that the window has no overlay for. */
export function chooseFilePreview(state: FilePreviewState): FilePreview | null {
  const { type, filePath, content = '', language, error } = state;
  switch (type) {
    case 'image':
      return { overlay: 'image' };
    case 'code':
      return { overlay: 'code', content, language, error };
    case 'text':
      return { overlay: 'code', content, language: 'plaintext', error };
    case 'markdown':
      return { overlay: 'document', content, variant: isPlan(filePath) ? 'plan' : 'response' };
    case 'json':
      return chooseJsonPreview(filePath, content, error);
    default:
      return null;
  }
}

/**
 * plans/roadmap.md and notes/plans/x.md count, planning/x.md doesn't.
 */
function isPlan(path: string): boolean {
  return path.endsWith('.md') && (path.includes('/plans/') || path.startsWith('plans/'));
}

function chooseJsonPreview(filePath: string, content: string, error: string | undefined): FilePreview {
  // a/b.json gives b.json; a path that ends in a slash has an empty last part, hence the fallback
  // name.
  const title = filePath.split('/').at(-1) || 'JSON';
  const asText = (reason: string | undefined): FilePreview => {
    return { overlay: 'code', content, language: 'json', error: reason };
  };
  // Blank text can't be parsed: with an error it is shown as code beside that error, without one
  // as the value null.
  if (!content.trim()) return error ? asText(error) : { overlay: 'json', title, data: null, error };
  try {
    return { overlay: 'json', title, data: parseJson(content), error };
  } catch {
    return asText(error);
  }
}
