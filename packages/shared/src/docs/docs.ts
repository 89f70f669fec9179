import { join } from 'node:path';
import { CONFIG_DIR } from '../config/paths.ts';
import { readTexts, writeTexts } from '../utils/bundled-texts.ts';
import { debug } from '../utils/debug.ts';
import { getBundledAssetsDir, normalizePath, toPortablePath } from '../utils/paths.ts';

const DOCS_DIR = join(CONFIG_DIR, 'docs');

/** The guides that agents read before they change configuration, by the key under which prompts name them. */
const GUIDES = {
  sources: 'sources.md',
  permissions: 'permissions.md',
  skills: 'skills.md',
  themes: 'themes.md',
  statuses: 'statuses.md',
  labels: 'labels.md',
  toolIcons: 'tool-icons.md',
  automations: 'automations.md',
  hooks: 'automations.md',
  tasks: 'automations.md',
  pages: 'pages.md',
  mermaid: 'mermaid.md',
  decisions: 'decisions.md',
  dataTables: 'data-tables.md',
  htmlPreview: 'html-preview.md',
  pdfPreview: 'pdf-preview.md',
  imagePreview: 'image-preview.md',
  markdownPreview: 'markdown-preview.md',
  llmTool: 'llm-tool.md',
  browserTools: 'browser-tools.md',
  orvikCli: 'orvik-cli.md',
} as const;

export type GuideKey = keyof typeof GUIDES;

let bundledDocs: Map<string, string> | undefined;
let isSynced = false;

/**
 * The path of a guide for a prompt, "~/.orvik-agent/docs/labels.md". Undefined while no such guide ships, so that agents
 * are never sent to a missing file.
 */
export function getGuidePath(key: GuideKey): string | undefined {
  const name = GUIDES[key];
  return getBundledDocs().has(name) ? normalizePath(toPortablePath(join(DOCS_DIR, name))) : undefined;
}

/** The shipped guides, by file name. */
function getBundledDocs(): Map<string, string> {
  const folder = getBundledAssetsDir('docs');
  bundledDocs ??= folder ? readTexts(folder, 'docs', (name) => name.endsWith('.md')) : new Map();
  return bundledDocs;
}

/** Copies the guides into the configuration directory, once per process, over what was changed there. */
export function initializeDocs(): void {
  if (isSynced) return;
  isSynced = true;
  writeTexts(DOCS_DIR, getBundledDocs());
  debug(`[docs] Synced ${getBundledDocs().size} docs`);
}
