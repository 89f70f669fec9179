import type { MermaidConfig } from 'mermaid';

/** Pictures by mode and source: a finished answer shows again what it showed while it was written. */
const pictures = new Map<string, string>();
const MAX_PICTURES = 50;

let pending: Promise<unknown> = Promise.resolve();
let lastId = 0;

function keyOf(code: string, isDark: boolean): string {
  return `${isDark}:${code}`;
}

export function getDiagram(code: string, isDark: boolean): string | undefined {
  return pictures.get(keyOf(code, isDark));
}

/** Draws a diagram as SVG; rejects when its source has an error. */
export function drawDiagram(code: string, isDark: boolean): Promise<string> {
  // The library keeps its settings in one place for all.
  const drawn = pending.then(() => draw(code, isDark));
  pending = drawn.catch(() => undefined);
  return drawn;
}

async function draw(code: string, isDark: boolean): Promise<string> {
  const known = getDiagram(code, isDark);
  if (known) return known;
  const { default: mermaid } = await import('mermaid');
  mermaid.initialize(createConfig(isDark));
  await mermaid.parse(code);
  lastId += 1;
  const { svg } = await mermaid.render(`diagram-${lastId}`, code);
  const [oldest] = pictures.keys();
  if (pictures.size >= MAX_PICTURES && oldest !== undefined) pictures.delete(oldest);
  pictures.set(keyOf(code, isDark), svg);
  return svg;
}

function createConfig(isDark: boolean): MermaidConfig {
  const color = createColorReader();
  return {
    startOnLoad: false,
    // No scripts, no handlers, no links that run.
    securityLevel: 'strict',
    suppressErrorRendering: true,
    fontFamily: getComputedStyle(document.body).fontFamily,
    theme: 'base',
    themeVariables: {
      darkMode: isDark,
      fontSize: '13px',
      background: color('--surface-raised'),
      primaryColor: color('--fill-selected'),
      primaryTextColor: color('--text'),
      primaryBorderColor: color('--border-control'),
      secondaryColor: color('--accent-tint'),
      tertiaryColor: color('--fill-hover'),
      lineColor: color('--text-tertiary'),
      textColor: color('--text'),
      noteBkgColor: color('--info-tint'),
      noteTextColor: color('--text'),
      noteBorderColor: color('--border-control'),
    },
  };
}

/** The library calculates with colours, and knows neither variables nor mixed ones: reads them as they show on paper. */
function createColorReader(): (name: string) => string {
  const canvas = document.createElement('canvas');
  canvas.width = 1;
  canvas.height = 1;
  const context = canvas.getContext('2d', { willReadFrequently: true });
  const probe = document.createElement('span');
  const resolve = (name: string) => {
    probe.style.color = `var(${name})`;
    document.body.append(probe);
    const { color } = getComputedStyle(probe);
    probe.remove();
    return color;
  };
  const paper = resolve('--surface-raised');
  return (name) => {
    if (!context) return resolve(name);
    for (const fill of [paper, resolve(name)]) {
      context.fillStyle = fill;
      context.fillRect(0, 0, 1, 1);
    }
    const [red = 0, green = 0, blue = 0] = context.getImageData(0, 0, 1, 1).data;
    return `#${[red, green, blue].map((part) => part.toString(16).padStart(2, '0')).join('')}`;
  };
}
