import { checkCredentialHealth } from '@orvik/shared/credentials/health';
import type { Logger } from '@orvik/shared/utils/debug';

/** Tells at the start of a server what would otherwise only show when a model is asked. */
export async function reportCredentialHealth(logger: Logger): Promise<void> {
  const { healthy, issues } = await checkCredentialHealth();
  if (!healthy) logger.warn('Credential health check failed:', issues);
}
