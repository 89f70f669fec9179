export interface View {
  scale: number;
  /** Distance of the picture's middle from the middle of its area, in pixels. */
  x: number;
  y: number;
}

export interface Size {
  width: number;
  height: number;
}

export const WHOLE_VIEW: View = { scale: 1, x: 0, y: 0 };

export const DIAGRAM_ZOOM = { min: 0.1, max: 5, step: 1.25, presets: [25, 50, 75, 100, 150, 200, 400] };

/** Space around a picture that fits. */
const MARGIN = 48;

/** Zooms so that the given point of the area, measured from its middle, keeps showing the same spot. */
export function zoomTo(view: View, scale: number, point = { x: 0, y: 0 }): View {
  const next = Math.min(DIAGRAM_ZOOM.max, Math.max(DIAGRAM_ZOOM.min, scale));
  const factor = next / view.scale;
  return { scale: next, x: point.x - (point.x - view.x) * factor, y: point.y - (point.y - view.y) * factor };
}

/** Shows all of the picture, as large as it goes. */
export function fitView(picture: Size, area: Size): View {
  const scale = Math.min((area.width - MARGIN) / picture.width, (area.height - MARGIN) / picture.height);
  return zoomTo(WHOLE_VIEW, Number.isFinite(scale) ? scale : 1);
}

/** As the picture itself states it. */
export function getSvgSize(svg: string): Size {
  const [, , width = 0, height = 0] =
    /viewBox="([^"]+)"/
      .exec(svg)?.[1]
      ?.trim()
      .split(/[\s,]+/)
      .map(Number) ?? [];
  return width > 0 && height > 0 ? { width, height } : { width: 800, height: 600 };
}
