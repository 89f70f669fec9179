import DOMPurify from 'dompurify';

/**
 * An SVG image from a file, fit to stand in the page itself: nothing in it runs, loads, or reaches beyond its own place.
 */
export function sanitizeSvg(svg: string): string {
  return DOMPurify.sanitize(svg, {
    USE_PROFILES: { svg: true, svgFilters: true },
    FORBID_TAGS: ['style', 'a', 'image', 'feimage'],
    // Classes of the window and styles could lay the image over everything else.
    FORBID_ATTR: ['style', 'class', 'id'],
  });
}
