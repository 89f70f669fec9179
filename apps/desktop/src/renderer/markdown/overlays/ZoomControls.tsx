/*
 * Renders zoom out, a menu of presets, zoom in and reset as one row. It stores no zoom: the owner
 * passes the current scale and its limits, and the controls only call back. Scales are factors and
 * presets are percents, so the row converts the scale once and hands the menu whole percents.
 */
import { cx } from 'class-variance-authority';
import { Check, ChevronDown, Maximize, Minus, Plus, RotateCcw } from 'lucide-react';
import { useT } from '../../ui/i18n.ts';
import { Chip, IconButton } from '../../ui/kit/Button.tsx';
import { Menu, MenuItem, MenuSeparator } from '../../ui/kit/Menu.tsx';

interface ZoomPresetMenuProps {
  zoomPercent: number;
  /**
   * Undefined when the shown percent is no preset; then no entry carries a check mark.
   */
  activePreset: number | undefined;
  /** In percent. */
  zoomPresets: readonly number[];
  onZoomToFit: () => void;
  /**
   * Receives a percent such as 150, not the factor 1.5, so the owner must divide by 100 to get a
   * scale.
   */
  onZoomToPreset: (percent: number) => void;
}

export interface ZoomControlsProps extends Omit<ZoomPresetMenuProps, 'zoomPercent' | 'activePreset'> {
  scale: number;
  minScale: number;
  maxScale: number;
  onZoomIn: () => void;
  onZoomOut: () => void;
  onReset: () => void;
  /**
   * Decided by the owner, as the row can't tell from the scale alone whether the view was moved.
   */
  resetDisabled: boolean;
  className?: string | undefined;
}

export function ZoomControls(props: ZoomControlsProps) {
  const { scale, minScale, maxScale, zoomPresets, onZoomIn, onZoomOut, onReset, resetDisabled, className } = props;
  const t = useT();
  // Rounded for display and for finding the preset: a scale of 0.748 shows 75% and checks the
  // preset 75. The limits of the buttons are compared with the unrounded scale.
  const percent = Math.round(scale * 100);
  return (
    <div className={cx('flex items-center gap-1', className)}>
      <IconButton label={t('overlay.zoomOut')} disabled={scale <= minScale} onClick={onZoomOut}>
        <Minus />
      </IconButton>
      <ZoomPresetMenu
        zoomPercent={percent}
        activePreset={zoomPresets.find((preset) => preset === percent)}
        zoomPresets={zoomPresets}
        onZoomToFit={props.onZoomToFit}
        onZoomToPreset={props.onZoomToPreset}
      />
      <IconButton label={t('overlay.zoomIn')} disabled={scale >= maxScale} onClick={onZoomIn}>
        <Plus />
      </IconButton>
      <IconButton label={t('overlay.zoomReset')} disabled={resetDisabled} onClick={onReset}>
        <RotateCcw />
      </IconButton>
    </div>
  );
}

/**
 * Presets serve as React keys, so the list must not hold duplicates. Fitting is a separate entry,
 * as its scale isn't one of the fixed percents.
 */
function ZoomPresetMenu(props: ZoomPresetMenuProps) {
  const { zoomPercent, activePreset, zoomPresets, onZoomToFit, onZoomToPreset } = props;
  const t = useT();
  return (
    <Menu
      align="center"
      trigger={
        <Chip title={t('overlay.zoomPresets')} className="tabular-nums">
          {zoomPercent}%
          <ChevronDown className="caret" />
        </Chip>
      }
    >
      <MenuItem icon={<Maximize />} onSelect={onZoomToFit}>
        {t('overlay.zoomToFit')}
      </MenuItem>
      <MenuSeparator />
      {zoomPresets.map((preset) => (
        <MenuItem
          key={preset}
          icon={<Check className={preset === activePreset ? undefined : 'invisible'} />}
          onSelect={() => onZoomToPreset(preset)}
        >
          {preset === activePreset ? <b>{preset}%</b> : `${preset}%`}
        </MenuItem>
      ))}
    </Menu>
  );
}
