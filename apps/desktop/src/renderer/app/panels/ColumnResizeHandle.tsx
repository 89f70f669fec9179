import { useAtomValue, useSetAtom } from 'jotai';
import type { KeyboardEvent, MouseEvent } from 'react';
import { useT } from '../../ui/i18n.ts';
import { usePointerGradient } from '../../ui/motion/pointer-gradient.ts';
import { panelStackAtom } from './atoms.ts';
import { dragColumns } from './drag-columns.ts';
import { resizePanelsAtom } from './panel-stack.ts';
import { movePanelBorder, type PanelPair } from './resize.ts';

const KEY_STEP = 24;

export interface ColumnResizeHandleProps {
  /** Places of the two panels in the stack. */
  leftIndex: number;
  rightIndex: number;
}

/** Stands between the two panels whose border it moves. A double click makes them equal. */
export function ColumnResizeHandle({ leftIndex, rightIndex }: ColumnResizeHandleProps) {
  const t = useT();
  const panels = useAtomValue(panelStackAtom);
  const resize = useSetAtom(resizePanelsAtom);
  const { ref, handlers, gradientStyle } = usePointerGradient();
  const leftProportion = panels[leftIndex]?.proportion ?? 0.5;
  const rightProportion = panels[rightIndex]?.proportion ?? 0.5;
  const apply = (proportions: Pick<PanelPair, 'leftProportion' | 'rightProportion'>) =>
    resize({ leftIndex, rightIndex, ...proportions });

  const measure = (handle: HTMLElement): PanelPair => ({
    leftWidth: handle.previousElementSibling?.getBoundingClientRect().width ?? 0,
    rightWidth: handle.nextElementSibling?.getBoundingClientRect().width ?? 0,
    leftProportion,
    rightProportion,
  });
  const onMouseDown = (event: MouseEvent<HTMLElement>) => {
    handlers.onMouseDown(event);
    const pair = measure(event.currentTarget);
    dragColumns(event, (by) => apply(movePanelBorder(pair, by)));
  };
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const by = { ArrowLeft: -KEY_STEP, ArrowRight: KEY_STEP }[event.key];
    if (by === undefined) return;
    event.preventDefault();
    apply(movePanelBorder(measure(event.currentTarget), by));
  };
  const mean = (leftProportion + rightProportion) / 2;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule cannot be moved
    <div
      className="column-handle"
      role="separator"
      aria-orientation="vertical"
      aria-label={t('panels.resize')}
      aria-valuenow={Math.round((leftProportion / (leftProportion + rightProportion)) * 100)}
      tabIndex={0}
      {...handlers}
      onMouseDown={onMouseDown}
      onKeyDown={onKeyDown}
      onDoubleClick={() => apply({ leftProportion: mean, rightProportion: mean })}
    >
      <div ref={ref} className="column-grip" style={gradientStyle} />
    </div>
  );
}
