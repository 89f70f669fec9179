import { rmSync } from 'node:fs';
import { afterAll, vi } from 'vitest';
import { testRoot } from './test-home.ts';

afterAll(() => rmSync(testRoot, { recursive: true, force: true, maxRetries: 3 }));

// A busy machine takes longer than the second that a wait has by default. `expect.poll` is set in the configuration.
const { waitFor } = vi;
vi.waitFor = (callback, options) =>
  waitFor(callback, typeof options === 'number' ? options : { timeout: 15_000, ...options });
