import { rm } from 'node:fs/promises';
import { joinQuenlowManagedPath } from '../../config/paths.ts';
import { InvalidSlugSegmentError, isSafeSlugSegment } from '../../utils/slug.ts';
import { getWorkspaceSourcesPath } from '../../workspaces/paths.ts';

/** Removes what running sources left in their folders: a source that a session switched off keeps no cached secret. */
export async function cleanupSourceRuntimeArtifacts(
  workspaceRootPath: string,
  slugs: readonly string[],
): Promise<void> {
  for (const slug of slugs) {
    if (!isSafeSlugSegment(slug)) throw new InvalidSlugSegmentError('source', slug);
    await rm(joinQuenlowManagedPath(getWorkspaceSourcesPath(workspaceRootPath), slug, '.credential-cache.json'), {
      force: true,
    });
  }
}
