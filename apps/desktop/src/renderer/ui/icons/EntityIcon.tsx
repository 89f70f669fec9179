import type { LoadedSkill } from '@orvik/shared/ports/skills';
import type { LoadedSource } from '@orvik/shared/ports/sources';
import { cx } from 'class-variance-authority';
import { Database, Zap } from 'lucide-react';
import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { useT } from '../i18n.ts';
import { Tooltip } from '../kit/Tooltip.tsx';
import { resolveSkillIcon, resolveSourceIcon } from './icon-cache.ts';
import { FALLBACK_ICON, type IconValue } from './icon-value.ts';
import { sanitizeSvg } from './sanitize-svg.ts';
import { getSourceConnectionStatus, type SourceStatus } from './source-status.ts';

export interface EntityIconProps {
  icon: IconValue;
  /** Pixels; 16 by default. */
  size?: number | undefined;
  /** Shown where there is no icon, and until one has loaded. */
  fallback: ReactNode;
  /** Empty where the name stands beside it. */
  alt?: string | undefined;
  className?: string | undefined;
}

/**
 * The font size matters to emoji, which are text: a box of 16 pixels gives them 12.8.
 */
export function EntityIcon({ icon, size = 16, fallback, alt = '', className }: EntityIconProps) {
  return (
    <span
      className={cx('relative inline-flex flex-none items-center justify-center', className)}
      style={{ width: size, height: size, fontSize: size * 0.8 }}
    >
      <IconContent icon={icon} fallback={fallback} alt={alt} />
    </span>
  );
}

function IconContent({ icon, fallback, alt }: { icon: IconValue; fallback: ReactNode; alt: string }) {
  // Computed before the early returns because hooks must run in the same order at each render. An
  // empty result means that there is no SVG to put inline.
  const svg = useMemo(() => (icon.kind === 'file' && icon.rawSvg ? sanitizeSvg(icon.rawSvg) : ''), [icon]);
  if (icon.kind === 'fallback') return fallback;
  if (icon.kind === 'emoji') return <span className="leading-none">{icon.value}</span>;
  // Only files are left here. One without `rawSvg`, or whose SVG comes back empty from
  // `sanitizeSvg`, is drawn from its address instead.
  if (!svg) return <ImageWithFallback src={icon.value} alt={alt} fallback={fallback} />;
  return (
    <span
      className="size-full overflow-hidden *:size-full"
      role="img"
      aria-label={alt}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: sanitised above
      dangerouslySetInnerHTML={{ __html: svg }}
    />
  );
}

/** The fallback gives way once the image is there. */
export function ImageWithFallback({ src, alt, fallback }: { src: string; alt: string; fallback: ReactNode }) {
  // Holds the address that has loaded, not a flag: when `src` changes, the two differ in that same
  // render and the fallback shows again without a reset.
  const [loadedSrc, setLoadedSrc] = useState('');
  const isLoaded = loadedSrc === src;
  return (
    <>
      {!isLoaded && fallback}
      <img
        ref={(image) => {
          // An image from the browser's cache may be complete already when it is attached. A
          // failed one is complete too, but its width is 0, so the fallback stays.
          if (image?.complete && image.naturalWidth > 0) setLoadedSrc(src);
        }}
        className={cx(
          'absolute inset-0 size-full rounded-[inherit] object-contain transition-opacity',
          !isLoaded && 'opacity-0',
        )}
        src={src}
        alt={alt}
        draggable={false}
        onLoad={() => setLoadedSrc(src)}
      />
    </>
  );
}

export interface SourceIconProps {
  source: LoadedSource;
  workspaceId: string;
  /**
   * When absent, the default of `EntityIcon` applies.
   */
  size?: number | undefined;
  /** Adds the state of its connection as a dot. */
  hasStatus?: boolean | undefined;
  /** Whether the workspace lets sources run programs on this machine. */
  localEnabled?: boolean | undefined;
}

export function SourceIcon({ source, workspaceId, size, hasStatus, localEnabled }: SourceIconProps) {
  const icon = useResolvedIcon(resolveSourceIcon, source, workspaceId);
  const status = getSourceConnectionStatus(source, localEnabled);
  return (
    <span className="relative inline-flex flex-none">
      <EntityIcon icon={icon} size={size} fallback={<Database />} />
      {hasStatus && <SourceStatusDot status={status} error={source.config.connectionError} />}
    </span>
  );
}

export function SkillIcon({
  skill,
  workspaceId,
  size,
}: {
  skill: LoadedSkill;
  workspaceId: string;
  size?: number | undefined;
}) {
  const icon = useResolvedIcon(resolveSkillIcon, skill, workspaceId);
  return <EntityIcon icon={icon} size={size} fallback={<Zap />} />;
}

/**
 * `resolve` must be the same function at each render, as the module-level ones passed here are; an
 * inline one would start the effect again every time. A new `entity` object also starts it again.
 */
function useResolvedIcon<Entity>(
  resolve: (entity: Entity, workspaceId: string) => Promise<IconValue>,
  entity: Entity,
  workspaceId: string,
): IconValue {
  // Starts as the fallback. When the entity changes, the earlier icon stays until the new one has
  // been resolved, and a failure leaves it in place.
  const [icon, setIcon] = useState(FALLBACK_ICON);
  useEffect(() => {
    // Each run of the effect has its own flag. If the entity changes from A to B and A's answer
    // comes last, the clean-up has already set A's flag to false, so B's icon is not overwritten.
    let isCurrent = true;
    resolve(entity, workspaceId).then(
      (resolved) => isCurrent && setIcon(resolved),
      (error) => console.error('[EntityIcon] Failed to load icon:', error),
    );
    return () => {
      isCurrent = false;
    };
  }, [resolve, entity, workspaceId]);
  return icon;
}

/**
 * `untested` and `local_disabled` share a colour; only the text tells them apart.
 */
const STATUS_LOOK = {
  connected: { textKey: 'sourcesList.statusConnected', className: 'bg-(--success-solid) animate-pulse' },
  needs_auth: { textKey: 'sourcesList.statusAuthRequired', className: 'bg-(--info-raw)' },
  untested: { textKey: 'sourcesList.statusNotTested', className: 'bg-(--text-disabled)' },
  failed: { textKey: 'sourcesList.statusDisconnected', className: 'bg-(--destructive-solid)' },
  local_disabled: { textKey: 'sourcesList.statusDisabled', className: 'bg-(--text-disabled)' },
} as const;

export function SourceStatusDot({ status, error }: { status: SourceStatus; error?: string | undefined }) {
  const t = useT();
  const { textKey, className } = STATUS_LOOK[status];
  // An error is shown for `failed` alone: 'timeout' gives the translated label followed by ':
  // timeout'. In other states it is ignored, even when the source still has one.
  const text = status === 'failed' && error ? `${t(textKey)}: ${error}` : t(textKey);
  return (
    <Tooltip content={text}>
      <span
        role="img"
        aria-label={text}
        className={cx('absolute -right-0.5 -bottom-0.5 size-1.5 rounded-full', className)}
      />
    </Tooltip>
  );
}
