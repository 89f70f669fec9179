import { join } from 'node:path';
import { defineConfig } from 'vite';
import { BRIDGE_GLOBAL } from '../shared/bridge-link.ts';

/**
 * Builds the bridge into one classic script.
 * @contract
 */
export default defineConfig({
  root: import.meta.dirname,
  build: {
    outDir: join(import.meta.dirname, '../../dist/bridge'),
    emptyOutDir: true,
    target: 'chrome120',
    lib: { entry: 'main.ts', formats: ['iife'], name: BRIDGE_GLOBAL, fileName: () => 'bridge.js' },
  },
});
