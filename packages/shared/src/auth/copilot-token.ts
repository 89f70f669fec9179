/** Address of the Copilot API. The token names the proxy of its account, and the API stands beside it. */
export function getBaseUrlFromToken(copilotToken: string): string | null {
  const host = /proxy-ep=([^;]+)/.exec(copilotToken)?.[1];
  return host ? `https://${host.replace(/^proxy\./, 'api.')}` : null;
}
