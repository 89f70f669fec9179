/*
 * Opens one window on the application or on a scene module, lets an optional steps module drive
 * it, then saves a PNG for each chosen look and prints its path. All looks share that window, so
 * the state the steps reached is set up once and carried from picture to picture. Without a
 * positional argument the usage is printed instead.
 */
import { mkdirSync, rmSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
// Before the next one, for the configuration folder is fixed when its module loads.
import { testRoot } from '../packages/testkit/src/test-home.ts';
import { openTestWindow, type TestWindow, type WindowLook } from '../packages/testkit/src/window.ts';

const usage = `Takes pictures of the window, or of one component, in a real browser over a real server.

  npx node scripts/look.ts app [OPTIONS]                    the application
  npx node scripts/look.ts PATH/x.scene.tsx [OPTIONS]       the component that the module exports by default

  --steps FILE.ts       module whose default export, async (window) => {}, brings the page into the state to look at;
                        its export "options", if any, goes to openTestWindow
  --only NAME,NAME      some of: ${Object.keys(looks()).join(' ')}
  --out FOLDER          /tmp/looks when absent`;

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: { steps: { type: 'string' }, only: { type: 'string' }, out: { type: 'string', default: '/tmp/looks' } },
});
const [screen] = positionals;
if (screen) await look(screen);
else console.log(usage);
rmSync(testRoot, { recursive: true, force: true, maxRetries: 3 });
// Whatever a scene left open must not keep the command.
process.exit();

/**
 * Key order matters: the first four are the default set, the last two are taken only when named in
 * --only. Being a hoisted function, it can be called by the usage text above.
 */
function looks(): Record<string, WindowLook> {
  const wide = { width: 1400, height: 900 };
  const narrow = { width: 480, height: 800 };
  return {
    'en-light': { language: 'en', theme: 'light', size: wide },
    'zh-dark': { language: 'zh-Hans', theme: 'dark', size: wide },
    'zh-light-narrow': { language: 'zh-Hans', theme: 'light', size: narrow },
    'en-dark-narrow': { language: 'en', theme: 'dark', size: narrow },
    'en-dark': { language: 'en', theme: 'dark', size: wide },
    'zh-light': { language: 'zh-Hans', theme: 'light', size: wide },
  };
}

async function look(screen: string): Promise<void> {
  const steps: { default?: (window: TestWindow) => Promise<void>; options?: object } = values.steps
    ? await import(resolve(values.steps))
    : {};
  const chosen = values.only?.split(',') ?? Object.keys(looks()).slice(0, 4);
  // The steps module's options are spread last, so they win over the scene given here.
  const window = await openTestWindow({ scene: screen === 'app' ? undefined : screen, ...steps.options });
  try {
    await steps.default?.(window);
    mkdirSync(values.out, { recursive: true });
    // Cuts from the first dot: button.scene.tsx becomes button, giving button.en-light.png. A
    // steps file, when given, names the pictures instead of the screen.
    const name = basename(values.steps ?? screen).replace(/\..*$/, '');
    for (const [variant, settings] of Object.entries(looks())) {
      if (!chosen.includes(variant)) continue;
      await window.setLook(settings);
      await window.page.waitForTimeout(400);
      const path = join(values.out, `${name}.${variant}.png`);
      await window.page.screenshot({ path });
      console.log(path);
    }
  } finally {
    // Runs after a failed step too, so page errors are printed before the window goes.
    for (const error of window.errors) console.error(`Page: ${error}`);
    await window.dispose();
  }
}
