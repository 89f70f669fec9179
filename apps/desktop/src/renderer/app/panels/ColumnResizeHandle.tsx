/*
 * Connects a ColumnHandle to the panel stack: it reads the proportions of two neighbours, has
 * movePanelBorder work out new ones, and writes both through one atom.
 */
import { useAtomValue, useSetAtom } from 'jotai';
import { panelStackAtom } from './atoms.ts';
import { ColumnHandle } from './ColumnHandle.tsx';
import { resizePanelsAtom } from './panel-stack.ts';
import { movePanelBorder, type PanelPair } from './resize.ts';

export interface ColumnResizeHandleProps {
  /** Places of the two panels in the stack. */
  leftIndex: number;
  rightIndex: number;
}

/** Stands between the two panels whose border it moves. A double click makes them equal. */
export function ColumnResizeHandle({ leftIndex, rightIndex }: ColumnResizeHandleProps) {
  const panels = useAtomValue(panelStackAtom);
  const resize = useSetAtom(resizePanelsAtom);
  const leftProportion = panels[leftIndex]?.proportion ?? 0.5;
  const rightProportion = panels[rightIndex]?.proportion ?? 0.5;
  // Keeps the sum, so the other panels keep their share: 0.6 and 0.2 become 0.4 each.
  const mean = (leftProportion + rightProportion) / 2;
  const apply = (proportions: Pick<PanelPair, 'leftProportion' | 'rightProportion'>) =>
    resize({ leftIndex, rightIndex, ...proportions });
  // Widths and proportions are taken once per move, because `by` counts from its start. The handle
  // must stand directly between its two panels, as it measures its sibling elements.
  const startMove = (handle: HTMLElement) => {
    const pair = {
      leftWidth: handle.previousElementSibling?.getBoundingClientRect().width ?? 0,
      rightWidth: handle.nextElementSibling?.getBoundingClientRect().width ?? 0,
      leftProportion,
      rightProportion,
    };
    return (by: number) => apply(movePanelBorder(pair, by));
  };
  return (
    <ColumnHandle
      aria-valuenow={Math.round((leftProportion / (leftProportion + rightProportion)) * 100)}
      keyStep={24}
      onMoveStart={startMove}
      onDoubleClick={() => apply({ leftProportion: mean, rightProportion: mean })}
    />
  );
}
