import type { PresetTheme } from '@orvik/shared/config/theme';
import { useMemo } from 'react';
import { getThemePreview, isDarkOnly, type ThemePreview } from './theme-preview.ts';

export interface ThemeOption {
  value: string;
  label: string;
  theme: PresetTheme;
}

export interface ThemeGridProps {
  value: string;
  onValueChange: (value: string) => void;
  options: readonly ThemeOption[];
  mode: 'light' | 'dark';
  /** The user's own colours, laid over each theme. */
  overrides?: PresetTheme | undefined;
  /** Beside the name of themes that have no light form. */
  darkOnlyLabel: string;
  /** Empty cards at the end, while themes load. */
  placeholderCount?: number | undefined;
  'aria-label': string;
}

/** Shows the window in the colours of each theme. */
export function ThemeGrid(props: ThemeGridProps) {
  const { value, onValueChange, options, mode, overrides, darkOnlyLabel, placeholderCount = 0 } = props;
  const previews = useMemo(
    () => new Map(options.map((option) => [option.value, getThemePreview(option.theme, mode, overrides)])),
    [options, mode, overrides],
  );
  return (
    // biome-ignore lint/a11y/useSemanticElements: a field set would bring a frame of its own
    <div className="theme-grid" role="group" aria-label={props['aria-label']}>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          className="theme-card"
          aria-pressed={option.value === value}
          onClick={() => onValueChange(option.value)}
        >
          <Preview colors={previews.get(option.value)} />
          <span className="theme-name">
            <span className="truncate">{option.label}</span>
            {isDarkOnly(option.theme) && <small>{darkOnlyLabel}</small>}
          </span>
        </button>
      ))}
      {Array.from({ length: placeholderCount }, (_, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they are all the same
        <span key={index} className="theme-card" aria-hidden="true">
          <Preview colors={undefined} />
          <span className="theme-name" />
        </span>
      ))}
    </div>
  );
}

function Preview({ colors }: { colors: ThemePreview | undefined }) {
  if (!colors) return <span className="theme-preview" />;
  return (
    <span className="theme-preview" style={{ background: colors.paper }}>
      <span className="theme-navigator" style={{ background: colors.navigator }} />
      <span className="theme-lines">
        <span style={{ background: colors.text }} />
        <span style={{ background: colors.tertiary }} />
        <span style={{ background: colors.accent }} />
      </span>
    </span>
  );
}
