import { Worker } from 'node:worker_threads';

const TIME_LIMIT_MS = 45_000;
/** Small archives can hold very large documents. */
const MEMORY_LIMIT_MB = 1024;

/**
 * The text of a Word, Excel or PowerPoint file, of today's formats and those before 2007. Works beside the event loop,
 * because large tables take seconds.
 */
export function convertOfficeToMarkdown(path: string): Promise<string> {
  const worker = new Worker(new URL('./office-markdown-worker.ts', import.meta.url), {
    workerData: path,
    resourceLimits: { maxOldGenerationSizeMb: MEMORY_LIMIT_MB },
  });
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  const timer = setTimeout(() => reject(new Error('The file took too long to convert')), TIME_LIMIT_MS);
  worker.once('message', resolve);
  worker.once('error', reject);
  worker.once('exit', () => reject(new Error('The conversion ended without a result')));
  return promise.finally(() => {
    clearTimeout(timer);
    return worker.terminate();
  });
}
