import { createHash } from 'node:crypto';
import { existsSync, mkdirSync } from 'node:fs';
import { joinQuenlowManagedPath } from '../config/paths.ts';
import { createUniqueFile, extractBase64Binary, formatBytes, sanitizeFilename, timeStamp } from './binary-detection.ts';
import { debug } from './debug.ts';
import { messageOf } from './errors.ts';
import { atomicWriteFileSync } from './files.ts';

/** A picture, sound or document that stood as text in a JSON result. */
interface ExtractedAsset {
  absolutePath: string;
  /** Relative to the session folder, always with "/". */
  relativePath: string;
  mimeType: string | undefined;
  /** With its dot. */
  ext: string;
  size: number;
  sizeHuman: string;
  sha256: string;
  /** Where the text stood, "$.image.data". */
  jsonPath: string;
  /** The form in which the data came. */
  source: string;
}

export interface StructuredMediaExtraction {
  /** The result as received. */
  originalJsonPath: string;
  /** The result with a reference in place of each medium. */
  linkedJsonPath: string;
  assets: ExtractedAsset[];
}

type JsonContainer = Record<string, unknown> | unknown[];

/** Media need a long run of base64 characters (escaped line breaks included); most results have none. */
const MAY_HOLD_MEDIA = /[A-Za-z0-9+/=\\]{60}|data:[^;,]{1,200};base64,/;

const MIME_KEYS = ['mimeType', 'media_type', 'mime', 'contentType', 'content_type'];

/** Saves the media in a JSON text as files of the session. Undefined when there are none, or when saving fails. */
export function extractAssetsFromStructuredJson(
  text: string,
  sessionPath: string,
  toolName: string,
): StructuredMediaExtraction | undefined {
  if (!/^\s*[{[]/.test(text) || !MAY_HOLD_MEDIA.test(text)) return undefined;
  let root: unknown;
  try {
    root = JSON.parse(text);
  } catch {
    return undefined;
  }
  const assets: ExtractedAsset[] = [];
  if (isContainer(root)) extractFrom(root, '$', assets, { sessionPath, toolName });
  if (assets.length === 0) return undefined;

  const originalJsonPath = saveJsonArtifact(sessionPath, toolName, 'original', text);
  const linkedJsonPath = saveJsonArtifact(sessionPath, toolName, 'linked', JSON.stringify(root, null, 2));
  return originalJsonPath && linkedJsonPath ? { originalJsonPath, linkedJsonPath, assets } : undefined;
}

function extractFrom(
  container: JsonContainer,
  path: string,
  assets: ExtractedAsset[],
  target: { sessionPath: string; toolName: string },
): void {
  const isList = Array.isArray(container);
  for (const [key, value] of Object.entries(container)) {
    const valuePath = isList ? `${path}[${key}]` : `${path}.${key}`;
    if (isContainer(value)) extractFrom(value, valuePath, assets, target);
    if (typeof value !== 'string') continue;
    const found = extractBase64Binary(value);
    if (!found) continue;
    const asset = saveExtractedAsset(target.sessionPath, target.toolName, {
      data: found.buffer,
      ext: found.ext || '.bin',
      mimeType: found.mimeType ?? inferMimeFromContext(container),
      jsonPath: valuePath,
      source: found.source,
    });
    if (!asset) continue;
    assets.push(asset);
    Reflect.set(container, key, assetReference(asset));
  }
}

function assetReference(asset: ExtractedAsset) {
  const { absolutePath, relativePath, mimeType = null, ext, size, sizeHuman, sha256, jsonPath, source } = asset;
  return {
    assetRef: { path: absolutePath, relativePath, mimeType, ext, size, sizeHuman, sha256, jsonPath, source },
  };
}

/** The type that an object names beside its data. */
function inferMimeFromContext(container: JsonContainer): string | undefined {
  if (Array.isArray(container)) return undefined;
  const types = MIME_KEYS.map((key) => container[key]).filter((type) => typeof type === 'string');
  return types.map((type) => type.trim()).find(Boolean);
}

/** Named by content, so that equal media of one tool are stored once. */
function saveExtractedAsset(
  sessionPath: string,
  toolName: string,
  media: { data: Buffer; ext: string; mimeType: string | undefined; jsonPath: string; source: string },
): ExtractedAsset | undefined {
  const { data, ...description } = media;
  try {
    const folder = joinQuenlowManagedPath(sessionPath, 'downloads', 'assets');
    mkdirSync(folder, { recursive: true });
    const sha256 = createHash('sha256').update(data).digest('hex');
    const name = `${sanitizeFilename(toolName) || 'tool_result'}_${sha256.slice(0, 16)}${media.ext}`;
    const absolutePath = joinQuenlowManagedPath(folder, name);
    // Whole or not at all: a later result takes what is there for the same medium.
    if (!existsSync(absolutePath)) atomicWriteFileSync(absolutePath, data);
    const relativePath = `downloads/assets/${name}`;
    const size = data.length;
    return { absolutePath, relativePath, size, sizeHuman: formatBytes(size), sha256, ...description };
  } catch (error) {
    debug(`large-response Failed to save extracted asset: ${messageOf(error)}`);
    return undefined;
  }
}

function saveJsonArtifact(sessionPath: string, toolName: string, suffix: string, json: string): string | undefined {
  try {
    const folder = joinQuenlowManagedPath(sessionPath, 'long_responses');
    mkdirSync(folder, { recursive: true });
    const name = `${timeStamp()}_${sanitizeFilename(toolName) || 'tool_result'}_${suffix}.json`;
    return joinQuenlowManagedPath(folder, createUniqueFile(folder, name, json));
  } catch (error) {
    debug(`large-response Failed to save JSON artifact: ${messageOf(error)}`);
    return undefined;
  }
}

export function formatStructuredMediaExtractionMessage(extraction: StructuredMediaExtraction): string {
  const { originalJsonPath, linkedJsonPath, assets } = extraction;
  const rows = assets.map((asset, index) => {
    const type = asset.mimeType ?? asset.ext.slice(1).toUpperCase();
    return `${index + 1}. ${asset.absolutePath} (${asset.sizeHuman}, ${type}, from ${asset.jsonPath})`;
  });
  return [
    '[Structured media assets extracted and saved]',
    '',
    `Original JSON: ${originalJsonPath}`,
    `Linked JSON: ${linkedJsonPath}`,
    `Assets extracted: ${assets.length}`,
    '',
    ...rows,
    '',
    'Use the linked JSON for analysis and click asset file paths to preview/open the extracted media.',
  ].join('\n');
}

function isContainer(value: unknown): value is JsonContainer {
  return typeof value === 'object' && value !== null;
}
