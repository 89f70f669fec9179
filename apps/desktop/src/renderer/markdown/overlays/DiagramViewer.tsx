/*
 * Shows an SVG in an overlay where wheel, drag, keys and header buttons pan and zoom it. They all
 * change one view, an offset and a scale, which becomes the CSS transform of the picture; the
 * markup itself stays as it is. Buttons and zoom keys go through animateTo, which turns a
 * transition on, while wheel and drag turn it off so that the picture follows the hand at once.
 */
import { type PointerEvent, useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useT } from '../../ui/i18n.ts';
import { CopyButton } from './CopyButton.tsx';
import { PreviewOverlay } from './PreviewOverlay.tsx';
import { DIAGRAM_ZOOM, fitView, getSvgSize, type View, WHOLE_VIEW, zoomTo } from './pan-zoom.ts';
import { ZoomControls } from './ZoomControls.tsx';

export interface DiagramViewerProps {
  isOpen: boolean;
  onClose: () => void;
  /** Clean markup. */
  svg: string;
  /** The diagram's source. */
  code: string;
}

/** A diagram over the whole window, to move and zoom. */
export function DiagramViewer(props: DiagramViewerProps) {
  // Closing unmounts the inner component, so its listeners go and the next opening starts with a
  // fresh view.
  return props.isOpen ? <OpenDiagram {...props} /> : null;
}

const ARROW_STEP = 40;
/**
 * The picture moves against the arrow: ArrowRight shifts it 40 pixels to the left, which brings
 * what lies on the right into sight.
 */
const ARROWS: Readonly<Record<string, readonly [x: number, y: number]>> = {
  ArrowLeft: [ARROW_STEP, 0],
  ArrowRight: [-ARROW_STEP, 0],
  ArrowUp: [0, ARROW_STEP],
  ArrowDown: [0, -ARROW_STEP],
};

function OpenDiagram({ onClose, svg, code }: DiagramViewerProps) {
  const t = useT();
  const area = useRef<HTMLDivElement>(null);
  // Must stay the same object while svg does: the fitting effect depends on it, and would
  // otherwise run again after a render and undo the reader's zoom.
  const size = useMemo(() => getSvgSize(svg), [svg]);
  const [view, setView] = useState<View>(WHOLE_VIEW);
  const [isAnimating, setAnimating] = useState(false);
  const [dragged, setDragged] = useState<View>();

  // Takes a function of the current view, so quick steps in a row build on each other and the
  // callbacks need no view among their dependencies.
  const animateTo = useCallback((next: (view: View) => View) => {
    setAnimating(true);
    setView(next);
  }, []);
  const zoomIn = useCallback(() => animateTo((now) => zoomTo(now, now.scale * DIAGRAM_ZOOM.step)), [animateTo]);
  const zoomOut = useCallback(() => animateTo((now) => zoomTo(now, now.scale / DIAGRAM_ZOOM.step)), [animateTo]);
  const reset = useCallback(() => animateTo(() => WHOLE_VIEW), [animateTo]);
  const fit = () => {
    const element = area.current;
    if (element) animateTo(() => fitView(size, { width: element.clientWidth, height: element.clientHeight }));
  };

  // Runs before the browser paints, so a large diagram does not flash at full size. One that fits
  // at scale 1 or more keeps WHOLE_VIEW.
  useLayoutEffect(() => {
    const element = area.current;
    if (!element) return;
    const fitted = fitView(size, { width: element.clientWidth, height: element.clientHeight });
    if (fitted.scale < 1) setView(fitted);
  }, [size]);

  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const [x, y] = ARROWS[event.key] ?? [];
      const isInMenu = event.target instanceof Element && event.target.closest('[role="menu"]');
      // Keys pressed inside a menu belong to it; arrows there must not move the picture.
      if (isInMenu) return;
      if (event.metaKey || event.ctrlKey) {
        if (event.key === '+' || event.key === '=') zoomIn();
        else if (event.key === '-') zoomOut();
        else if (event.key === '0') reset();
        else return;
      } else if (x !== undefined && y !== undefined) {
        setView((now) => ({ ...now, x: now.x + x, y: now.y + y }));
      } else return;
      // The page itself must not zoom or scroll.
      event.preventDefault();
    };
    document.addEventListener('keydown', onKeyDown);
    return () => document.removeEventListener('keydown', onKeyDown);
  }, [zoomIn, zoomOut, reset]);

  useEffect(() => {
    const element = area.current;
    if (!element) return;
    const onWheel = (event: WheelEvent) => {
      event.preventDefault();
      const box = element.getBoundingClientRect();
      // Measured from the middle of the area: with left 100 and width 800, a pointer at 700 gives
      // x = 200.
      const point = {
        x: event.clientX - box.left - box.width / 2,
        y: event.clientY - box.top - box.height / 2,
      };
      setAnimating(false);
      // The exponential lets equal turns cancel out: deltaY 100 scales by about 0.78, -100 by
      // about 1.28, and their product is 1.
      setView((now) => zoomTo(now, now.scale * Math.exp(-event.deltaY / 400), point));
    };
    // React's own listener could not keep the page from scrolling.
    element.addEventListener('wheel', onWheel, { passive: false });
    return () => element.removeEventListener('wheel', onWheel);
  }, []);

  const startDrag = (event: PointerEvent<HTMLDivElement>) => {
    if (event.button !== 0) return;
    // Capture keeps moves and the release coming when the pointer leaves the area.
    event.currentTarget.setPointerCapture(event.pointerId);
    setAnimating(false);
    // Holds the view minus the pointer, so drag only adds the new position: a view.x of 30 grabbed
    // at 200 stores -170, and a pointer at 250 then gives 80.
    setDragged({ ...view, x: view.x - event.clientX, y: view.y - event.clientY });
  };
  const drag = (event: PointerEvent<HTMLDivElement>) => {
    if (dragged) setView((now) => ({ ...now, x: dragged.x + event.clientX, y: dragged.y + event.clientY }));
  };
  const endDrag = () => setDragged(undefined);

  return (
    <PreviewOverlay
      isOpen
      onClose={onClose}
      typeBadge={{ label: 'Diagram', variant: 'purple' }}
      title={t('overlay.mermaidDiagram')}
      className="diagram-overlay"
      headerActions={
        <>
          <ZoomControls
            scale={view.scale}
            minScale={DIAGRAM_ZOOM.min}
            maxScale={DIAGRAM_ZOOM.max}
            zoomPresets={DIAGRAM_ZOOM.presets}
            onZoomIn={zoomIn}
            onZoomOut={zoomOut}
            onZoomToPreset={(percent) => animateTo((now) => zoomTo(now, percent / 100))}
            onZoomToFit={fit}
            onReset={reset}
            resetDisabled={view.scale === 1 && view.x === 0 && view.y === 0}
          />
          <CopyButton content={code} title={t('common.copyCode')} />
        </>
      }
    >
      <div
        ref={area}
        role="application"
        aria-label={t('overlay.mermaidDiagram')}
        className="diagram-area"
        data-dragging={dragged !== undefined}
        onPointerDown={startDrag}
        onPointerMove={drag}
        onPointerUp={endDrag}
        onPointerCancel={endDrag}
        onDoubleClick={zoomIn}
      >
        <div
          className="diagram"
          style={{
            ...size,
            transform: `translate(${view.x}px, ${view.y}px) scale(${view.scale})`,
            transition: isAnimating ? 'transform 150ms ease-out' : undefined,
          }}
          onTransitionEnd={() => setAnimating(false)}
          // biome-ignore lint/security/noDangerouslySetInnerHtml: the owner has cleaned it
          dangerouslySetInnerHTML={{ __html: svg }}
        />
      </div>
    </PreviewOverlay>
  );
}
