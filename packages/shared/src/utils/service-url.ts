interface ServiceSource {
  /** Key of a known service, "github". */
  provider?: string | undefined;
  api?: { baseUrl?: string | undefined } | undefined;
  mcp?: { url?: string | undefined } | undefined;
}

/**
 * The address of the service behind a source.
 * @contract
 */
export function deriveServiceUrl({ api, mcp, provider }: ServiceSource): string | null {
  return api?.baseUrl || mcp?.url || (provider ? `https://${provider}.com` : null);
}
