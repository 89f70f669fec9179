import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['{packages,apps}/*/src/**/*.test.{ts,tsx}', '{packages,apps}/*/test/**/*.test.ts'],
    setupFiles: ['packages/testkit/src/vitest-setup.ts'],
    testTimeout: 20_000,
    hookTimeout: 60_000,
    // What a test waits for comes when the machine gets to it: only the limit of the test itself counts.
    expect: { poll: { timeout: 15_000 } },
  },
});
