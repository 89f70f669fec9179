import { startHeadless } from './start/headless.ts';

try {
  if (process.env.ORVIK_HEADLESS) await startHeadless();
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exit(1);
}
