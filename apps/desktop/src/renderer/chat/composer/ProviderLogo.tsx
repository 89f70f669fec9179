/*
 * Draws a connection's logo in a square of the given size. The logo's URL decides the form: a data
 * URL becomes a mask, another URL an image, and no URL a sparkle icon. The tooltip is wrapped
 * around the same element on request.
 */
import type { LlmConnection } from '@orvik/shared/config/llm-connections';
import { getModelDisplayName } from '@orvik/shared/config/models';
import { cx } from 'class-variance-authority';
import { Sparkles } from 'lucide-react';
import { ImageWithFallback } from '../../ui/icons/EntityIcon.tsx';
import { Tooltip } from '../../ui/kit/Tooltip.tsx';
import { getProviderLogoUrl } from './provider-logo.ts';

export interface ProviderLogoProps {
  connection: Pick<LlmConnection, 'name' | 'providerType' | 'type' | 'baseUrl' | 'omniAuthProvider' | 'defaultModel'>;
  /** Pixels; 16 by default. */
  size?: number | undefined;
  className?: string | undefined;
  /** Names the connection and its model. */
  showTooltip?: boolean | undefined;
}

export function ProviderLogo({ connection, size = 16, className, showTooltip }: ProviderLogoProps) {
  const { name, providerType, type, baseUrl, omniAuthProvider, defaultModel } = connection;
  // `||` rather than `??`, so that an empty provider type also gives way to `type`.
  const url = getProviderLogoUrl(providerType || type || '', baseUrl, omniAuthProvider);
  // Smaller than the box: 16 gives 11 pixels. It also stands in for an image that fails to load.
  const fallback = <Sparkles style={{ width: Math.round(size * 0.7), height: Math.round(size * 0.7) }} />;
  // In the mask, a double quote within the data URL would end the quoted `url()` early, so it is
  // written as %22.
  const logo = (
    <span className={cx('provider relative', className)} style={{ width: size, height: size }}>
      {/* A shape takes the colour of the text, a picture has its own. */}
      {url?.startsWith('data:') && (
        <span className="provider-shape" style={{ maskImage: `url("${url.replaceAll('"', '%22')}")` }} />
      )}
      {url && !url.startsWith('data:') && <ImageWithFallback src={url} alt="" fallback={fallback} />}
      {!url && fallback}
    </span>
  );
  if (!showTooltip) return logo;
  return (
    <Tooltip
      content={
        <span>
          {name}
          {defaultModel && <span className="block text-tertiary">{getModelDisplayName(defaultModel)}</span>}
        </span>
      }
    >
      {logo}
    </Tooltip>
  );
}
