/*
 * Decides whether a layer covers the composer, with the hint about interrupting taking precedence
 * over the browser one. The browser panes are read from the bridge as a whole list, again after
 * each event, and checked against a schema. The pane to show is picked from that list while
 * rendering, and its theme colour decides between black and white text.
 */
import { Globe, LoaderCircle } from 'lucide-react';
import { type CSSProperties, useEffect, useState } from 'react';
import { Trans } from 'react-i18next';
import { z } from 'zod';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { toast } from '../../ui/toast/toast.ts';

/**
 * One entry that does not fit makes the whole array fail, and the reader below then falls back to
 * an empty list.
 */
const paneSchema = z.object({
  id: z.string(),
  url: z.string(),
  favicon: z.string().nullish(),
  themeColor: z.string().nullish(),
  isLoading: z.boolean().optional(),
  boundSessionId: z.string().nullish(),
  agentControlActive: z.boolean().optional(),
  isVisible: z.boolean().optional(),
});

type BrowserPane = z.infer<typeof paneSchema>;

/** Luminance from which on black text is easier to read. */
const LIGHT = 0.42;

export interface ComposerOverlaysProps {
  showEscapeOverlay: boolean;
  sessionId: string;
}

/** Covers the composer while something else is going on: an interruption, or an agent at work in the browser. */
export function ComposerOverlays({ showEscapeOverlay, sessionId }: ComposerOverlaysProps) {
  // Called before the early return because hooks must run on every render.
  const pane = useAgentPane(sessionId);
  if (showEscapeOverlay) {
    return (
      <div className="composer-overlay" role="status">
        <span>
          <Trans i18nKey="toolbar.escapeToInterrupt" components={{ kbd: <kbd /> }} />
        </span>
      </div>
    );
  }
  return pane && <BrowserAgentControlOverlay pane={pane} />;
}

function useAgentPane(sessionId: string): BrowserPane | undefined {
  // Holds the panes of all sessions. Filtering happens at render, so a new `sessionId` needs no
  // reload and the effect can have no dependencies.
  const [panes, setPanes] = useState<readonly BrowserPane[]>([]);
  useEffect(() => {
    if (!bridge().isChannelAvailable('browser-pane:list')) return;
    const { browserPane } = bridge();
    // Keeps a reply that arrives after unmounting from setting state.
    let isCurrent = true;
    const load = () => {
      browserPane.list().then(
        (list) => isCurrent && setPanes(z.array(paneSchema).catch([]).parse(list)),
        (error) => console.error('[Composer] Failed to list the browser windows:', error),
      );
    };
    load();
    const stops = [browserPane.onStateChanged(load), browserPane.onRemoved(load)];
    return () => {
      isCurrent = false;
      for (const stop of stops) stop();
    };
  }, []);
  // Missing flags count as false, and among several matches the last in the list wins.
  return panes.findLast((pane) => pane.boundSessionId === sessionId && pane.agentControlActive && pane.isVisible);
}

function BrowserAgentControlOverlay({ pane }: { pane: BrowserPane }) {
  const t = useT();
  // Remembers the failed address, not a flag, so a different favicon gets its own attempt.
  const [brokenFavicon, setBrokenFavicon] = useState('');
  const { id, url, favicon, themeColor, isLoading } = pane;
  const style: CSSProperties | undefined = themeColor
    ? { background: themeColor, color: getLuminance(themeColor) < LIGHT ? '#fff' : '#000' }
    : undefined;
  return (
    <button
      type="button"
      className="composer-overlay browser-overlay"
      style={style}
      onClick={() => bridge().browserPane.focus(id).catch(toast.failure)}
    >
      {isLoading && <LoaderCircle className="spin" />}
      {!isLoading && favicon && favicon !== brokenFavicon && (
        <img className="size-4" src={favicon} alt="" onError={() => setBrokenFavicon(favicon)} />
      )}
      {!isLoading && (!favicon || favicon === brokenFavicon) && <Globe />}
      {t('chat.usingConnection', { name: getSiteName(url) })}
    </button>
  );
}

function getSiteName(url: string): string {
  // The constructor throws on invalid input, hence the check. An address without a host, such as
  // `about:blank`, is shown whole.
  return URL.canParse(url) ? new URL(url).hostname.replace(/^www\./, '') || url : url;
}

/** Relative luminance of any colour that the browser can read. */
function getLuminance(color: string): number {
  // Painting one pixel leaves the parsing of the colour to the browser.
  const context = new OffscreenCanvas(1, 1).getContext('2d');
  if (!context) return 1;
  context.fillStyle = color;
  context.fillRect(0, 0, 1, 1);
  const [red = 0, green = 0, blue = 0] = [...context.getImageData(0, 0, 1, 1).data].map((value) => {
    const share = value / 255;
    // Undoes the sRGB curve: 128 gives a share of 0.502 and about 0.216 linear, so mid grey falls
    // below 0.42 and gets white text.
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}
