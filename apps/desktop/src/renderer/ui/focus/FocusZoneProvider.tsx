/*
 * Tracks which zone of the window has the focus, and moves the focus between zones from code or by
 * keyboard. Components register an element through useFocusZone; the provider keeps these zones in
 * a ref and the current id in state. Focus that moves by itself is picked up from the document's
 * focusin event. Each change of zone is also told to setFocusedZone, so the two records have to be
 * updated together.
 */
import {
  createContext,
  type ReactNode,
  type RefObject,
  useContext,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
} from 'react';
import { FOCUS_ZONES, type FocusZoneId, setFocusedZone } from './focused-zone.ts';

interface FocusZone {
  id: FocusZoneId;
  ref: RefObject<HTMLElement | null>;
  /** Moves the focus into the zone; without it the zone's element takes the focus. */
  focusFirst?: (() => void) | undefined;
}

interface FocusState {
  zone: FocusZoneId | null;
  intent: 'programmatic' | 'keyboard';
  /** True in the moment in which the focus is to follow. */
  shouldMoveDOMFocus: boolean;
}

interface FocusZones {
  currentZone: FocusZoneId | null;
  focusState: FocusState;
  /** Several may have the same id, as panels side by side do; the one that was used last stands for them. */
  registerZone(zone: FocusZone): void;
  unregisterZone(zone: FocusZone): void;
  focusZone(id: FocusZoneId, options?: { intent?: FocusState['intent']; moveFocus?: boolean }): void;
  focusNextZone(): void;
  focusPreviousZone(): void;
  isZoneFocused(id: FocusZoneId): boolean;
}

const FocusZoneContext = createContext<FocusZones | null>(null);

export function FocusZoneProvider({ children }: { children: ReactNode }) {
  // A ref, since registering a zone needs no new render. The order carries meaning: a zone goes to
  // the end when it is registered or used, and focusZone searches from the end.
  const zones = useRef<readonly FocusZone[]>([]);
  const [focusState, setFocusState] = useState<FocusState>({
    zone: null,
    intent: 'programmatic',
    shouldMoveDOMFocus: false,
  });

  useEffect(() => {
    // A click or Tab moves between zones too.
    const onFocusIn = ({ target }: FocusEvent) => {
      const zone = zones.current.find(({ ref }) => target instanceof Node && ref.current?.contains(target));
      // Focus that lands outside all zones leaves the current zone as it was.
      if (!zone) return;
      // With the zones [a1, a2, b], where a1 and a2 share an id, focus in a1 gives [a2, b, a1];
      // focusZone then picks a1 for that id.
      zones.current = [...zones.current.filter((each) => each !== zone), zone];
      setFocusedZone(zone.id);
      // Returning the same state spares a render, and with it a new context value, for each move
      // within one zone.
      setFocusState((state) => (state.zone === zone.id ? state : { ...state, zone: zone.id }));
    };
    document.addEventListener('focusin', onFocusIn);
    return () => {
      document.removeEventListener('focusin', onFocusIn);
      setFocusedZone(null);
    };
  }, []);

  const value = useMemo<FocusZones>(() => {
    const focusZone: FocusZones['focusZone'] = (id, { intent = 'programmatic', moveFocus = true } = {}) => {
      const zone = zones.current.findLast((each) => each.id === id);
      // An id without a registered zone changes neither the state nor the focus.
      if (!zone) return;
      setFocusedZone(id);
      setFocusState({ zone: id, intent, shouldMoveDOMFocus: moveFocus });
      if (!moveFocus) return;
      // Moving the focus fires focusin, so onFocusIn runs as well; it finds the zone already set
      // and just moves it to the end of the list.
      if (zone.focusFirst) zone.focusFirst();
      else zone.ref.current?.focus();
      // The flag is lowered in a later task. In the same one React would batch both updates, and
      // no render would see it as true.
      setTimeout(() => setFocusState((state) => ({ ...state, shouldMoveDOMFocus: false })));
    };
    const step = (by: 1 | -1) => {
      // With no current zone, forward starts at the first and backward at the last. Given three
      // zones, forward from index 2 gives 3 % 3 = 0, and backward from 0 gives -1, which at()
      // reads as the last.
      const index = focusState.zone ? FOCUS_ZONES.indexOf(focusState.zone) + by : by === 1 ? 0 : -1;
      const id = FOCUS_ZONES.at(index % FOCUS_ZONES.length);
      if (id) focusZone(id, { intent: 'keyboard' });
    };
    return {
      currentZone: focusState.zone,
      focusState,
      registerZone(zone) {
        zones.current = [...zones.current, zone];
      },
      unregisterZone(zone) {
        // Compared by identity, so the very object that was registered has to be passed; other
        // zones with the same id stay.
        zones.current = zones.current.filter((each) => each !== zone);
      },
      focusZone,
      focusNextZone: () => step(1),
      focusPreviousZone: () => step(-1),
      isZoneFocused: (id) => focusState.zone === id,
    };
  }, [focusState]);

  return <FocusZoneContext value={value}>{children}</FocusZoneContext>;
}

export function useFocusZones(): FocusZones {
  const zones = useContext(FocusZoneContext);
  if (!zones) throw new Error('useFocusZones must be used within a FocusZoneProvider');
  return zones;
}

/** Makes the element of the returned ref a zone while the component is there. */
export function useFocusZone<Element extends HTMLElement>(
  id: FocusZoneId,
  focusFirst?: () => void,
): RefObject<Element | null> {
  const { registerZone, unregisterZone } = useFocusZones();
  const ref = useRef<Element>(null);
  // Calls the focusFirst of the latest render, so a caller may pass a new function each time
  // without the zone being registered again.
  const focus = useEffectEvent(() => focusFirst?.());
  // Whether there is a focusFirst decides if the zone's element takes the focus instead, so a
  // change of this, unlike a new function, registers the zone afresh.
  const hasFocusFirst = focusFirst !== undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: both functions always do the same
  useEffect(() => {
    const zone = { id, ref, focusFirst: hasFocusFirst ? focus : undefined };
    registerZone(zone);
    return () => unregisterZone(zone);
  }, [id, hasFocusFirst]);
  return ref;
}
