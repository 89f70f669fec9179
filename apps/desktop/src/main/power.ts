import type { DisplayAwake, ShellHost } from '@orvik/desktop-shell/shell-host';
import { getKeepAwakeWhileRunning } from '@orvik/shared/config/settings';
import { mainLog } from './logger.ts';

/** Keeps the display on while a session is at work, if the user wants that. */
export class PowerManager {
  readonly #shell: Pick<ShellHost, 'keepDisplayAwake'>;
  /** The setting, read when it first matters: this may be the very first start. */
  #isWanted: boolean | undefined;
  #sessionsAtWork = 0;
  #awake: DisplayAwake | null = null;

  constructor(shell: Pick<ShellHost, 'keepDisplayAwake'>) {
    this.#shell = shell;
  }

  onSessionStarted(): void {
    this.#sessionsAtWork++;
    this.#update();
  }

  onSessionStopped(): void {
    this.#sessionsAtWork = Math.max(0, this.#sessionsAtWork - 1);
    this.#update();
  }

  /** Takes a changed setting over; storing it is the caller's matter. */
  setKeepAwake(enabled: boolean): void {
    this.#isWanted = enabled;
    this.#update();
  }

  dispose(): void {
    this.#sessionsAtWork = 0;
    this.#update();
  }

  #update(): void {
    const isNeeded = this.#sessionsAtWork > 0 && this.#isSwitchedOn();
    if (isNeeded === (this.#awake !== null)) return;
    this.#awake?.stop();
    this.#awake = isNeeded ? this.#shell.keepDisplayAwake('An agent is working') : null;
    mainLog.info(`[power] ${isNeeded ? 'Keeping the display on' : 'Letting the display sleep'}`);
  }

  #isSwitchedOn(): boolean {
    this.#isWanted ??= getKeepAwakeWhileRunning();
    return this.#isWanted;
  }
}
