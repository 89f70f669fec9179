import { join } from 'node:path';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

/**
 * Builds the pages of the windows. They are opened as files, so every address in them is relative.
 * @contract
 */
export default defineConfig({
  root: import.meta.dirname,
  base: './',
  plugins: [react(), tailwindcss()],
  // Formulas of one version, or the style sheet fits only some of them.
  resolve: { dedupe: ['katex'] },
  build: {
    outDir: join(import.meta.dirname, '../../dist/renderer'),
    emptyOutDir: true,
    // The colours are written with light-dark().
    target: 'chrome123',
    // Diagrams and the grammars of rare languages are large, and loaded only when an answer has one.
    chunkSizeWarningLimit: 4000,
    reportCompressedSize: false,
  },
});
