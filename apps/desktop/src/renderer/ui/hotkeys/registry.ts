import { type ActionId, HOTKEY_ACTIONS, type HotkeyAction, type HotkeyContext } from './actions.ts';
import { hotkeyLabels, type KeyPress, matchesHotkey } from './hotkey.ts';

export interface HotkeyRegistration {
  actionId: ActionId;
  handler: () => void;
  /** Absent: always. */
  enabled?: (() => boolean) | undefined;
}

/** The window's keyboard shortcuts: named actions, and the components that carry them out. */
export class HotkeyRegistry {
  /** By action; null takes the hotkey away. */
  readonly userOverrides: ReadonlyMap<ActionId, string | null>;
  readonly #isMac: boolean;
  #registrations: HotkeyRegistration[] = [];

  constructor(isMac: boolean, userOverrides: ReadonlyMap<ActionId, string | null> = new Map()) {
    this.#isMac = isMac;
    this.userOverrides = userOverrides;
  }

  /** Returns the function that removes the registration. */
  register(registration: HotkeyRegistration): () => void {
    this.#registrations.push(registration);
    return () => {
      this.#registrations = this.#registrations.filter((each) => each !== registration);
    };
  }

  /** Runs the first handler of the action that is enabled. Returns whether there was one. */
  execute(actionId: ActionId): boolean {
    const registration = this.#registrations.find((each) => each.actionId === actionId && (each.enabled?.() ?? true));
    registration?.handler();
    return registration !== undefined;
  }

  getAction(actionId: ActionId): HotkeyAction | undefined {
    return HOTKEY_ACTIONS.find((action) => action.id === actionId);
  }

  getHotkey(actionId: ActionId): string | null {
    const override = this.userOverrides.get(actionId);
    if (override !== undefined) return override;
    const action = this.getAction(actionId);
    return (this.#isMac && action?.macHotkey) || (action?.defaultHotkey ?? null);
  }

  /** As key caps; null when the action has no hotkey. */
  getHotkeyDisplay(actionId: ActionId): string[] | null {
    const hotkey = this.getHotkey(actionId);
    return hotkey ? hotkeyLabels(hotkey, this.#isMac) : null;
  }

  /** Runs the first action that the keys stand for and that somebody carries out. Returns whether there was one. */
  dispatch(event: KeyPress, context: HotkeyContext): boolean {
    return HOTKEY_ACTIONS.some((action: HotkeyAction & { id: ActionId }) => {
      const hotkey = this.getHotkey(action.id);
      if (!hotkey || !matchesHotkey(event, hotkey, this.#isMac)) return false;
      return (action.when?.(context) ?? true) && this.execute(action.id);
    });
  }
}
