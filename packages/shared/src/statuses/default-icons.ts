/**
 * Assembles the default status icons as SVG strings when the module loads, from shared attributes
 * and shapes. `currentColor` makes an inlined icon follow the surrounding text colour; the marks
 * on filled discs are white.
 */
const OUTLINE = 'fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"';
const FILLED = 'fill="currentColor" stroke="none"';
const MARK = 'fill="none" stroke="white" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"';
const RING = '<circle cx="12" cy="12" r="9"/>';
const DISC = '<circle cx="12" cy="12" r="10"/>';

/** Icons that every workspace starts with, by status id. "in-progress" waits for a status of that name. */
export const DEFAULT_ICON_SVGS: ReadonlyMap<string, string> = new Map([
  ['backlog', svg(OUTLINE, '<circle cx="12" cy="12" r="9" stroke-dasharray="6 5"/>')],
  ['todo', svg(OUTLINE, RING)],
  ['in-progress', svg(OUTLINE, `${RING}<path d="M12 3a9 9 0 0 0 0 18" ${FILLED}/>`)],
  ['needs-review', svg(OUTLINE, `${RING}<circle cx="12" cy="12" r="3" ${FILLED}/>`)],
  ['done', svg(FILLED, `${DISC}<path d="M8 12l3 3 5-5" ${MARK}/>`)],
  ['cancelled', svg(FILLED, `${DISC}<path d="M9 9l6 6M15 9l-6 6" ${MARK}/>`)],
]);

/**
 * Shapes inherit the root's attributes, so one that differs, such as the dot inside a ring,
 * carries its own.
 */
function svg(attributes: string, content: string): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" width="24" height="24" viewBox="0 0 24 24" ${attributes}>${content}</svg>`;
}
