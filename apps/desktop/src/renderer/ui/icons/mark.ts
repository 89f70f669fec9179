import { createLucideIcon } from 'lucide-react';

/** The product's sign. */
export const Mark = createLucideIcon('mark', [
  ['path', { d: 'M20 13V8a4 4 0 0 0-4-4H8a4 4 0 0 0-4 4v8a4 4 0 0 0 4 4h5', strokeWidth: 2.75, key: 'ring' }],
  ['circle', { cx: 19, cy: 19, r: 2.6, fill: 'currentColor', stroke: 'none', key: 'dot' }],
]);
