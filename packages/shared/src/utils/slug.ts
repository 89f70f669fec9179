/**
 * Slugs that no source may take: the application's own session tools use them.
 * @contract
 */
export const RESERVED_SOURCE_SLUGS: ReadonlySet<string> = new Set(['session']);

const MAX_SLUG_LENGTH = 50;
const WINDOWS_DEVICE_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;

export class InvalidSlugSegmentError extends Error {
  constructor(kind: string, value: unknown) {
    super(`Invalid ${kind} slug: ${JSON.stringify(typeof value === 'string' ? value.slice(0, 100) : String(value))}`);
    this.name = 'InvalidSlugSegmentError';
  }
}

export function slugifyName(name: string, fallback: string, maxLength = MAX_SLUG_LENGTH): string {
  const slug = name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
  return slug.slice(0, maxLength) || fallback;
}

/** A slug that none of the siblings has. */
export function generateUniqueSlug(name: string, existing: ReadonlySet<string>, fallback: string): string {
  return makeSlugUnique(slugifyName(name, fallback), existing);
}

/** The slug itself, or with a number behind it where a sibling has it already. */
export function makeSlugUnique(slug: string, existing: ReadonlySet<string>): string {
  let unique = slug;
  for (let number = 2; existing.has(unique); number++) unique = `${slug}-${number}`;
  return unique;
}

/** Whether a value can be one path segment on every system. */
export function isSafeSlugSegment(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value !== '' &&
    !/[\\/:\u0000-\u001f\u007f]/.test(value) &&
    // Covers "." and ".." too.
    !/[. ]$/.test(value) &&
    !WINDOWS_DEVICE_NAME.test(value)
  );
}

export function isReservedSourceSlug(slug: string): boolean {
  // As tool names begin with it: those of a source "session__x" would pass for the application's own.
  const prefix = `${slug.toLowerCase().replace(/[^a-z0-9_-]/g, '_')}__`;
  return [...RESERVED_SOURCE_SLUGS].some((reserved) => prefix.startsWith(`${reserved}__`));
}

/** Guards a slug before it becomes part of a path. */
export function assertSafeSlugSegment(value: unknown, kind = 'source'): asserts value is string {
  if (!isSafeSlugSegment(value)) throw new InvalidSlugSegmentError(kind, value);
}
