import { joinQuenlowManagedPath } from '../config/paths.ts';
import { assertSafeSlugSegment } from '../utils/slug.ts';

/** A source's folder in its workspace. Throws for a slug that is no safe folder name. */
export function getSourcePath(workspaceRootPath: string, sourceSlug: string): string {
  assertSafeSlugSegment(sourceSlug);
  return joinQuenlowManagedPath(workspaceRootPath, 'sources', sourceSlug);
}
