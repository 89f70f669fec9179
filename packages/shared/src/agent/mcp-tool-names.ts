const words = (text: string): ReadonlySet<string> => new Set(text.split(' '));

/** A tool whose name holds any of these is never taken for a reading one. */
const MCP_WRITE_WORDS = words(
  'create update upsert delete del remove rm destroy drop truncate purge wipe erase clear send put set add append ' +
    'insert write edit modify replace rename move copy duplicate clone rebase revert unpublish unarchive reopen ' +
    'cancel approve reject dismiss assign unassign kick ban unban unblock mute unmute follow unfollow react upvote ' +
    'downvote enable disable activate deactivate restart kill terminate run execute exec trigger invoke pay buy ' +
    'subscribe unsubscribe grant revoke authorize login logout reply forward mark submit save apply uninstall ' +
    'upgrade downgrade rollback reboot shutdown provision allocate accept decline attach detach notify compose ' +
    'reset archive publish deploy restore toggle rebuild refresh flush optimize install sync ack confirm expire ' +
    'reindex enqueue dequeue retry',
);

/** Read verbs that are nouns as well, so only the first word of the name counts. */
const NOUN_LIKE_READ_WORDS = words('status info count exists');

/** Read verbs that may also end a name of two words, as in "issues_list". */
const TRAILING_READ_VERBS = words('read get list search fetch find query');

export interface McpToolIdentity {
  sourceSlug: string;
  actionName: string;
}

/** The name under which agents see a source's tool. */
export function proxyToolName(sourceSlug: string, toolName: string): string {
  return `mcp__${inToolName(sourceSlug)}__${inToolName(toolName)}`;
}

/**
 * Takes "mcp__<source>__<action>" apart; undefined for a name of another form. A slug may itself hold "__", so the
 * longest known one that fits is the source.
 */
export function parseMcpToolName(toolName: string, knownSlugs: readonly string[] = []): McpToolIdentity | undefined {
  if (!toolName.startsWith('mcp__')) return undefined;
  const rest = toolName.slice('mcp__'.length);
  const known = knownSlugs
    .filter((slug) => rest.startsWith(`${inToolName(slug)}__`))
    .reduce((longest, slug) => (slug.length > longest.length ? slug : longest), '');
  const end = known ? known.length : rest.indexOf('__');
  const actionName = rest.slice(end + 2);
  return end > 0 && actionName ? { sourceSlug: known || rest.slice(0, end), actionName } : undefined;
}

/** Every other character is replaced there. */
function inToolName(text: string): string {
  return text.replace(/[^A-Za-z0-9_-]/g, '_');
}

function nameWords(name: string): string[] {
  return name
    .replace(/([a-z0-9])([A-Z])/g, '$1 $2')
    .split(/[^A-Za-z0-9]+/)
    .filter(Boolean)
    .map((word) => word.toLowerCase());
}

/** Whether a tool only reads, judged by the whole words of its name. */
export function isReadOnlyMcpToolName(
  toolName: string,
  readVerbs: readonly string[],
  knownSlugs?: readonly string[],
): boolean {
  if (readVerbs.length === 0) return false;
  const identity = parseMcpToolName(toolName, knownSlugs);
  const actionWords = nameWords(identity?.actionName ?? toolName.replace(/^mcp__/, ''));
  const [first, second] = actionWords;
  if (!first || actionWords.some((word) => MCP_WRITE_WORDS.has(word))) return false;

  const verbs = new Set(readVerbs.map((verb) => verb.toLowerCase()));
  if (verbs.has(first)) return true;
  if (!second || !verbs.has(second) || NOUN_LIKE_READ_WORDS.has(second)) return false;
  const repeatsSource = identity !== undefined && nameWords(identity.sourceSlug).includes(first);
  return repeatsSource || (actionWords.length === 2 && TRAILING_READ_VERBS.has(second));
}

/** Tells a read verb from an expression in the application's default rules. */
export function isPlainMcpVerb(pattern: string): boolean {
  return /^[a-z][a-z0-9]*$/.test(pattern);
}
