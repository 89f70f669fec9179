/** Names of the single-action tools that `browser_tool` replaced; models still know them. */
const LEGACY_BROWSER_TOOL_ALIASES: ReadonlySet<string> = new Set(
  [
    'open navigate snapshot click click_at fill select screenshot screenshot_region console window_resize',
    'network wait key downloads scroll back forward evaluate',
  ]
    .join(' ')
    .split(' ')
    .map((action) => `browser_${action}`),
);

/** The browser tool itself, whatever server's prefix the name carries. */
export function isCanonicalBrowserToolName(toolName: string): boolean {
  return /(?:^|__)browser_tool$/i.test(toolName.trim());
}

export function isBrowserToolNameOrAlias(toolName: string): boolean {
  const bare = toolName.trim().replace(/^(?:mcp__)?session__/, '');
  return isCanonicalBrowserToolName(toolName) || LEGACY_BROWSER_TOOL_ALIASES.has(bare);
}
