import { Component, type ReactNode, type RefObject, useEffect, useRef } from 'react';
import { prefersReducedMotion } from '../theme/interface-choice.ts';
import { SPRING_PRESETS, type SpringPreset, springTiming } from './presets.ts';

export interface FlipTarget {
  el: HTMLElement;
  /** `scale` follows a change of size too. */
  mode?: 'translate' | 'scale' | undefined;
}

type Axis = 'both' | 'x' | 'y';
type Rectangle = Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>;
type Snapshot = Map<unknown, Rectangle>;

export interface FlipReorderProps {
  /** Says how the list stands; any change starts a reorder. */
  value: string;
  enabled: boolean;
  /** The rows now on the screen. */
  getTargets: () => FlipTarget[];
  /** For rows that get a new element when they move. */
  keyOf?: ((element: HTMLElement) => string | null) | undefined;
  spring?: SpringPreset | undefined;
  axis?: Axis | undefined;
  onPlay?: ((animations: Animation[], change: { from: string; to: string }) => void) | undefined;
  children: ReactNode;
}

/** All of them carry it, so that they can be found. */
const ANIMATION_ID = 'flip-reorder';

/** Lets rows glide to their new places. Only a class component can measure just before an update applies. */
export class FlipReorder extends Component<FlipReorderProps> {
  override getSnapshotBeforeUpdate(previous: FlipReorderProps): Snapshot | null {
    const { value, enabled, getTargets } = this.props;
    if (!enabled || value === previous.value) return null;
    return new Map(getTargets().flatMap(({ el }) => this.#entryOf(el)));
  }

  override componentDidUpdate(previous: FlipReorderProps, _state: unknown, snapshot: Snapshot | null): void {
    if (!snapshot || prefersReducedMotion()) return;
    const { value, getTargets, spring = SPRING_PRESETS.panel, axis = 'both', onPlay } = this.props;
    const animations = getTargets().flatMap(({ el, mode = 'translate' }) => {
      const before = snapshot.get(this.#keyOf(el));
      if (!before || !el.isConnected) return [];
      // Rows that still glide are measured where they will stand.
      for (const running of el.getAnimations()) if (running.id === ANIMATION_ID) running.cancel();
      const transform = invertMove(before, el.getBoundingClientRect(), mode, axis);
      if (!transform) return [];
      const frames = [
        { transform, transformOrigin: '0 0' },
        { transform: 'none', transformOrigin: '0 0' },
      ];
      return [el.animate(frames, { id: ANIMATION_ID, ...springTiming(spring) })];
    });
    if (animations.length > 0) onPlay?.(animations, { from: previous.value, to: value });
  }

  override render(): ReactNode {
    return this.props.children;
  }

  #keyOf(element: HTMLElement): unknown {
    return this.props.keyOf ? this.props.keyOf(element) : element;
  }

  #entryOf(element: HTMLElement): [unknown, Rectangle][] {
    const key = this.#keyOf(element);
    return key === null ? [] : [[key, element.getBoundingClientRect()]];
  }
}

/** The transform that puts an element back to where it was; null when it did not move. */
export function invertMove(from: Rectangle, to: Rectangle, mode: 'translate' | 'scale', axis: Axis): string | null {
  const x = axis === 'y' ? 0 : from.left - to.left;
  const y = axis === 'x' ? 0 : from.top - to.top;
  const scaleX = mode === 'scale' && axis !== 'y' && to.width > 0 ? from.width / to.width : 1;
  const scaleY = mode === 'scale' && axis !== 'x' && to.height > 0 ? from.height / to.height : 1;
  if (x === 0 && y === 0 && scaleX === 1 && scaleY === 1) return null;
  const move = `translate(${x}px, ${y}px)`;
  return mode === 'scale' ? `${move} scale(${scaleX}, ${scaleY})` : move;
}

export interface ReorderGroup {
  key: string;
  ids: readonly string[];
}

/**
 * Props of a `FlipReorder` around grouped rows. Rows that come or go start nothing. `keyAttribute` is the attribute
 * that holds a row's id.
 */
export function useGroupedReorder(
  groups: readonly ReorderGroup[],
  container: RefObject<HTMLElement | null>,
  keyAttribute: string,
): Pick<FlipReorderProps, 'value' | 'enabled' | 'getTargets' | 'keyOf'> {
  const idSet = groups
    .flatMap((group) => group.ids)
    .sort()
    .join();
  const previousIdSet = useRef(idSet);
  const enabled = previousIdSet.current === idSet;
  useEffect(() => {
    previousIdSet.current = idSet;
  });
  return {
    value: groups.map(({ key, ids }) => `${key}:${ids.join(',')}`).join('|'),
    enabled,
    keyOf: (element) => element.getAttribute(keyAttribute),
    getTargets() {
      const view = container.current?.getBoundingClientRect();
      if (!view) return [];
      const rows = container.current?.querySelectorAll<HTMLElement>(`[${keyAttribute}]`) ?? [];
      return [...rows].flatMap((el) => {
        const { top, bottom } = el.getBoundingClientRect();
        return bottom > view.top && top < view.bottom ? [{ el }] : [];
      });
    },
  };
}
