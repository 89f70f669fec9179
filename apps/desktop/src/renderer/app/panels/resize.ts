/** As in the style sheet: `--width-panel-min`. */
export const MIN_PANEL_WIDTH = 400;

export interface PanelPair {
  leftWidth: number;
  rightWidth: number;
  leftProportion: number;
  rightProportion: number;
}

/** The two panels after their border has moved. Neither gets narrower than the minimum, and the sum stays. */
export function movePanelBorder(pair: PanelPair, by: number): Pick<PanelPair, 'leftProportion' | 'rightProportion'> {
  const width = pair.leftWidth + pair.rightWidth;
  const sum = pair.leftProportion + pair.rightProportion;
  // In a window too small for both, the border stays in the middle.
  const minimum = Math.min(MIN_PANEL_WIDTH, width / 2);
  const left = Math.min(Math.max(pair.leftWidth + by, minimum), width - minimum);
  const leftProportion = (left / width) * sum;
  return { leftProportion, rightProportion: sum - leftProportion };
}
