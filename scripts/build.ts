/*
 * Runs the desktop application's build from the command line.
 */
import { buildWhatIsStale } from '../apps/desktop/src/build.ts';

await buildWhatIsStale();
