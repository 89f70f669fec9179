/** Address of the Copilot API that a Copilot token names. @contract */
export function getBaseUrlFromToken(copilotToken: string): string | null {
  const host = /proxy-ep=([^;]*)/.exec(copilotToken)?.[1];
  return host ? `https://${host.replace(/^proxy\./, 'api.')}` : null;
}
