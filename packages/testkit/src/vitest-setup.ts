import { rmSync } from 'node:fs';
import { afterAll, expect, vi } from 'vitest';
import { testRoot } from './test-home.ts';

afterAll(async () => {
  // A process that still ends would write its files again. One that doesn't end is a fault of its test.
  await vi.waitFor(() => expect(process.getActiveResourcesInfo()).not.toContain('ProcessWrap'));
  rmSync(testRoot, { recursive: true, force: true });
});

// A busy machine takes longer than the second that a wait has by default. `expect.poll` is set in the configuration.
const { waitFor } = vi;
vi.waitFor = (callback, options) =>
  waitFor(callback, typeof options === 'number' ? options : { timeout: 15_000, ...options });
