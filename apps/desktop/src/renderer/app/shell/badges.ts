/**
 * Draws unread counts onto canvases and returns them as PNG data URLs, one over the application's
 * icon and one alone. Both entry points only work out position and sizes; a shared function paints
 * the red disc and the white number. Zero is drawn like any other count, so a caller who wants no
 * badge must not ask for one.
 */
const RED = '#FF3B30';

/** The application's icon with the number of unread sessions, for the dock of macOS. */
export async function drawDockBadge(iconDataUrl: string, count: number): Promise<string> {
  const icon = await loadImage(iconDataUrl);
  // At least 256 wide. A smaller icon is centred, not enlarged: one of 128 lands at 64, 64.
  const side = Math.max(icon.width, icon.height, 256);
  const { canvas, context } = createCanvas(side);
  context.drawImage(icon, (side - icon.width) / 2, (side - icon.height) / 2);
  const radius = 0.19 * side;
  // Moves the disc towards the top right corner. For a side of 256 the radius is 48.64 and the
  // centre 202.56, 53.44, so the disc ends 4.8 from both edges.
  const offset = (8 / 256) * side;
  drawCount(context, count, {
    x: side - radius - 0.05 * side + offset,
    y: radius + 0.05 * side - offset,
    radius,
    shadow: { color: 'rgba(0, 0, 0, 0.4)', blur: 0.06 * side, offset: 0.015 * side },
    font: { weight: 400, size: radius * (count > 99 ? 0.65 : 0.95), family: SYSTEM_FONT },
  });
  return canvas.toDataURL('image/png');
}

/** The number alone, which Windows lays over the application's icon in the task bar. */
export function drawWindowsBadgeOverlay(count: number): string {
  const { canvas, context } = createCanvas(32);
  drawCount(context, count, {
    x: 16,
    y: 16,
    radius: 14.72,
    shadow: { color: 'rgba(0, 0, 0, 0.35)', blur: 3, offset: 1 },
    font: { weight: 700, size: count > 99 ? 10.88 : 15.36, family: `${SYSTEM_FONT_START}, "Segoe UI", sans-serif` },
  });
  return canvas.toDataURL('image/png');
}

const SYSTEM_FONT_START = '-apple-system, BlinkMacSystemFont';
const SYSTEM_FONT = `${SYSTEM_FONT_START}, sans-serif`;

interface CountStyle {
  x: number;
  y: number;
  radius: number;
  shadow: { color: string; blur: number; offset: number };
  font: { weight: number; size: number; family: string };
}

/**
 * Order matters: canvas settings apply to what is painted after them. Counts up to 99 are written
 * out, 100 and more become 99+, for which the callers choose a smaller font.
 */
function drawCount(context: CanvasRenderingContext2D, count: number, { x, y, radius, shadow, font }: CountStyle): void {
  context.shadowColor = shadow.color;
  context.shadowBlur = shadow.blur;
  context.shadowOffsetY = shadow.offset;
  context.fillStyle = RED;
  context.beginPath();
  context.arc(x, y, radius, 0, 2 * Math.PI);
  context.fill();
  // Without this the number would cast the disc's shadow too.
  context.shadowColor = 'transparent';
  context.fillStyle = '#FFFFFF';
  context.font = `${font.weight} ${font.size}px ${font.family}`;
  context.textAlign = 'center';
  context.textBaseline = 'middle';
  context.fillText(count > 99 ? '99+' : String(count), x, y);
}

function createCanvas(side: number): { canvas: HTMLCanvasElement; context: CanvasRenderingContext2D } {
  const canvas = document.createElement('canvas');
  canvas.width = side;
  canvas.height = side;
  const context = canvas.getContext('2d');
  if (!context) throw new Error('Could not get canvas context');
  return { canvas, context };
}

async function loadImage(url: string): Promise<HTMLImageElement> {
  const image = new Image();
  image.src = url;
  try {
    // Waits until the picture can be drawn and has its real width and height, which the caller
    // measures.
    await image.decode();
  } catch (error) {
    throw new Error('Failed to load icon image', { cause: error });
  }
  return image;
}
