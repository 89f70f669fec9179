/*
 * Draws a small button with a ring and a percentage once usage calls for a warning, and lets the
 * user compact the context from there. The numbers and labels arrive ready-made; this code only
 * decides on visibility, whether a click counts, and the length of the arc.
 */
import { useT } from '../../ui/i18n.ts';
import { Tooltip } from '../../ui/kit/Tooltip.tsx';
import type { ContextUsage, ContextUsageLabels } from './context-usage.ts';

const RADIUS = 5;
/**
 * Circumference of the ring, about 31.4. At 80 percent the dash is 25.1 long; above 100 the arc
 * stays full while the text shows the real number.
 */
const LENGTH = 2 * Math.PI * RADIUS;

export interface ContextUsageBadgeProps {
  display: Pick<ContextUsage, 'percent' | 'showWarning' | 'canCompact'>;
  labels: Pick<ContextUsageLabels, 'window' | 'usage' | 'qualifier'>;
  isProcessing: boolean;
  showMeter?: boolean | undefined;
  onCompact?: (() => void) | undefined;
}

/** Shows only when the context is nearly full. */
export function ContextUsageBadge(props: ContextUsageBadgeProps) {
  const { display, labels, isProcessing, showMeter = true, onCompact } = props;
  const t = useT();
  const { percent, showWarning, canCompact } = display;
  if (!showWarning || percent === null) return null;
  // Expressed through `aria-disabled` and a missing handler, not `disabled`, so the button can
  // still take focus and hover for its tooltip.
  const canClick = canCompact && !isProcessing && onCompact !== undefined;
  const hint = t(isProcessing ? 'chat.contextUsage.waitToCompact' : 'chat.contextUsage.compact');
  return (
    <Tooltip
      side="top"
      content={
        <span className="grid">
          <span>
            {labels.window}: {labels.usage}
          </span>
          {labels.qualifier && <span className="text-tertiary">{labels.qualifier}</span>}
          {canCompact && <span>{hint}</span>}
        </span>
      }
    >
      <button
        type="button"
        className="chip context-usage"
        aria-disabled={!canClick}
        aria-label={`${labels.window}: ${percent}%`}
        onClick={canClick ? onCompact : undefined}
      >
        {showMeter && (
          <svg width={14} height={14} viewBox="0 0 14 14" aria-hidden="true" className="tone-info">
            <circle cx={7} cy={7} r={RADIUS} fill="none" stroke="var(--fill-pressed)" strokeWidth={2} />
            <circle
              cx={7}
              cy={7}
              r={RADIUS}
              fill="none"
              stroke="currentColor"
              strokeWidth={2}
              strokeDasharray={`${(LENGTH * Math.min(percent, 100)) / 100} ${LENGTH}`}
              transform="rotate(-90 7 7)"
            />
          </svg>
        )}
        {percent}%
      </button>
    </Tooltip>
  );
}
