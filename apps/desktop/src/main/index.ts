import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

// Compiling the sources takes most of a start, so Node keeps the results and checks them against the text of each file.
// They are code, so they lie in the checkout, where only those can write who may change the sources too.
enableCompileCache(join(import.meta.dirname, '../../../../node_modules/.cache/node'));
await import('./application.ts');
