import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['{packages,apps}/*/src/**/*.test.{ts,tsx}', '{packages,apps}/*/test/**/*.test.ts'],
    setupFiles: ['packages/testkit/src/vitest-setup.ts'],
    // These end only what hangs: on a busy machine everything takes as long as it takes.
    testTimeout: 60_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 15_000 } },
  },
});
