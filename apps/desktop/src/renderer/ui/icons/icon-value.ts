import { isEmoji, isIconUrl } from '@orvik/shared/utils/icon-constants';
import { bridge } from '../bridge.ts';

/** What to draw for a source, a skill or another thing that has an icon of its own. */
export type IconValue =
  | { kind: 'emoji'; value: string }
  | {
      kind: 'file';
      /** A web address or a data URL. */
      value: string;
      /** Text of an SVG image that takes the colour of the text around it. */
      rawSvg?: string | undefined;
    }
  | { kind: 'fallback' };

export const FALLBACK_ICON: IconValue = { kind: 'fallback' };

/** An emoji or a web address needs no file. */
export function readIconValue(value: string | undefined): IconValue | undefined {
  if (value && isEmoji(value)) return { kind: 'emoji', value };
  if (value && isIconUrl(value)) return { kind: 'file', value };
}

/** The first of the images that the workspace has; paths are relative to its folder. */
export async function loadWorkspaceIcon(workspaceId: string, paths: readonly string[]): Promise<IconValue | undefined> {
  for (const path of paths) {
    const image = await bridge().readWorkspaceImage(workspaceId, path);
    if (!image) continue;
    if (!path.endsWith('.svg')) return { kind: 'file', value: image };
    const rawSvg = image.includes('currentColor') ? image : undefined;
    return { kind: 'file', value: svgToDataUrl(image), rawSvg };
  }
}

export function svgToDataUrl(svg: string): string {
  const bytes = new TextEncoder().encode(svg);
  return `data:image/svg+xml;base64,${btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''))}`;
}
