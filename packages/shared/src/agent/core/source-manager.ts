/*
 * Holds one session's picture of its sources and turns it into prompt text for the model. Callers
 * push in the source list and the server names; `formatSourceState` joins both into a `<sources>`
 * block and adds a `<source_issue>` block for an intended source that needs sign-in or failed. Two
 * sets remember what the model was already told, so formatting changes state, and a second call
 * gives a shorter text. The same list and active set also serve to recognise a tool error caused
 * by a source that is not active.
 */
import { join } from 'node:path';
import type { LoadedSource, SourceFeatureCount, SourceFeatures } from '../../ports/sources.ts';
import { escapePromptXmlAttr, sanitizePromptBody, sanitizePromptLine } from '../../prompts/sanitize.ts';
import { cutText } from '../../utils/text.ts';
import { parseMcpToolName } from '../mcp-tool-names.ts';

/**
 * Without these callbacks nothing is logged, no source has features, and no source counts as
 * needing authentication.
 */
interface SourceManagerConfig {
  onDebug?: ((line: string) => void) | undefined;
  getSourceFeatures?: ((slug: string) => SourceFeatures | undefined) | undefined;
  sourceNeedsAuthentication?: ((source: LoadedSource) => boolean) | undefined;
}

interface InactiveSourceToolError {
  sourceSlug: string;
  toolName: string;
}

/** The session's own tools come from this server; it has no guide. */
const GUIDE_EXEMPT_SLUGS = new Set(['session']);
/**
 * Handed to both prompt sanitizers together with the text, so a new tag written by this class
 * belongs in this list too.
 */
const SOURCE_PROMPT_TAGS = ['sources', 'source_issue'];
const MAX_SERVER_INSTRUCTIONS_CHARS = 600;

const GUIDE_REMINDER = "Read each source's guide.md before first tool use — calls are blocked until guide is read.";
const GUIDE_WARNING =
  "IMPORTANT: You MUST read a source's guide with the Read tool BEFORE using any of its tools. Tool calls WILL BE REJECTED if the guide has not been read first.";

/** The workspace's sources as one session's agent sees them, and what its model has been told of them. */
export class SourceManager {
  readonly #config: SourceManagerConfig;
  #allSources: LoadedSource[] = [];
  /** Sources whose tools work. */
  #activeSlugs = new Set<string>();
  /** Sources that the session has switched on, also those whose server failed. */
  #intendedSlugs = new Set<string>();
  /**
   * Slugs introduced or marked as seen. `setAllSources` leaves this set alone, so a source that
   * leaves the list and comes back is not introduced again.
   */
  readonly #knownSlugs = new Set<string>();
  /**
   * Kept apart from the known slugs because features are shown for active sources only. A source
   * introduced while inactive still has its features to come.
   */
  readonly #featuresShownSlugs = new Set<string>();

  constructor(config: SourceManagerConfig = {}) {
    this.#config = config;
  }

  /** The server names are source slugs. */
  updateActiveState(
    mcpServerNames: readonly string[],
    apiServerNames: readonly string[],
    intendedSlugs?: readonly string[],
  ): void {
    // A name in both lists counts once, and the previous state is replaced rather than extended.
    this.#activeSlugs = new Set([...mcpServerNames, ...apiServerNames]);
    // Without a list the intended set equals the active one, so no build counts as failed. An
    // empty list is different: it is kept, and no source is intended. With `a` active and `a`, `b`
    // intended, `b` is logged as failed.
    this.#intendedSlugs = new Set(intendedSlugs ?? this.#activeSlugs);
    this.#config.onDebug?.(`Active sources: ${[...this.#activeSlugs].join(', ') || 'none'}`);
    const failed = [...this.#intendedSlugs].filter((slug) => !this.#activeSlugs.has(slug));
    if (failed.length > 0) this.#config.onDebug?.(`Sources with failed builds: ${failed.join(', ')}`);
  }

  setAllSources(sources: LoadedSource[]): void {
    // The caller's array itself is kept and handed out again by `getAllSources`, so changing it in
    // place changes what this class sees.
    this.#allSources = sources;
  }

  getAllSources(): LoadedSource[] {
    return this.#allSources;
  }

  isSourceActive(slug: string): boolean {
    return this.#activeSlugs.has(slug);
  }

  isSourceIntendedActive(slug: string): boolean {
    return this.#intendedSlugs.has(slug);
  }

  getActiveSlugs(): Set<string> {
    // A copy, so the caller can't alter the active state through it.
    return new Set(this.#activeSlugs);
  }

  getIntendedSlugs(): Set<string> {
    return new Set(this.#intendedSlugs);
  }

  markSourceSeen(slug: string): void {
    this.#knownSlugs.add(slug);
  }

  /** The source is introduced to the model again. */
  markSourceUnseen(slug: string): void {
    this.#knownSlugs.delete(slug);
    // Both sets have to forget the slug; otherwise the new introduction would come without the
    // features.
    this.#featuresShownSlugs.delete(slug);
  }

  resetSeenSources(): void {
    this.#knownSlugs.clear();
    this.#featuresShownSlugs.clear();
  }

  /** What the model is told with a user message. Each source is introduced once, so call it once per message. */
  formatSourceState(): string {
    // Has to be read before the loop below fills the set. With an empty source list the set stays
    // empty, so the next message counts as the first again.
    const isFirstMessage = this.#knownSlugs.size === 0;
    const unseen = this.#allSources.filter(({ config }) => !this.#knownSlugs.has(config.slug));
    for (const { config } of this.#allSources) this.#knownSlugs.add(config.slug);

    const lines = this.#formatOverview();
    // Taking the features also marks them as shown, so what is returned here must end up in the
    // text: under an introduction or in the closing list.
    const pendingFeatures = this.#takeUnshownFeatures();
    if (unseen.length > 0) {
      lines.push('', ...(isFirstMessage ? [] : ['New:']));
      let hasGuide = false;
      for (const source of unseen) {
        const { slug, tagline, provider } = source.config;
        // An empty tagline falls through to the provider; if that is empty too, the slug stands
        // alone.
        const description = tagline || provider;
        lines.push(description ? `- ${promptLine(slug)}: ${promptLine(description)}` : `- ${promptLine(slug)}`);
        if (needsGuide(source)) {
          hasGuide = true;
          lines.push(`  Guide: ${promptLine(join(source.folderPath, 'guide.md'))}`);
        }
        lines.push(...(pendingFeatures.get(slug) ?? []));
        // What is left in the map after this loop belongs to no new source and is printed after
        // it. A source introduced on message 1 while inactive and active by message 3 gets its
        // features that way.
        pendingFeatures.delete(slug);
      }
      if (hasGuide) lines.push('', GUIDE_WARNING);
    }
    if (pendingFeatures.size > 0) lines.push('');
    for (const [slug, features] of pendingFeatures) lines.push(`- ${promptLine(slug)}:`, ...features);

    const state = `<sources>\n${lines.join('\n')}\n</sources>`;
    return [state, ...this.#formatIssues()].join('\n\n');
  }

  #formatOverview(): string[] {
    const lines: string[] = [];
    // Sorted, so the line doesn't depend on the order in which sources were switched on. With `b`
    // and `a` intended and only `a` active it reads `Active: a, b (no tools)`.
    const intended = [...this.#intendedSlugs].sort();
    const active = intended.map((slug) => promptLine(slug) + (this.#activeSlugs.has(slug) ? '' : ' (no tools)'));
    lines.push(`Active: ${active.join(', ') || 'none'}`);

    const inactive = this.#allSources.filter(({ config }) => !this.#intendedSlugs.has(config.slug));
    if (inactive.length > 0) {
      const described = inactive.map((source) => `${promptLine(source.config.slug)} (${this.#inactiveReason(source)})`);
      lines.push(`Inactive: ${described.join(', ')}`);
    }
    // Repeated with every message while an intended source has a guide, unlike the longer warning,
    // which comes only with an introduction.
    if (this.#allSources.some((source) => this.#intendedSlugs.has(source.config.slug) && needsGuide(source))) {
      lines.push(GUIDE_REMINDER);
    }
    return lines;
  }

  #inactiveReason(source: LoadedSource): string {
    // Being disabled wins over missing authentication, so such a source is never listed as `needs
    // auth`.
    if (!source.config.enabled) return 'disabled';
    return this.sourceNeedsAuthentication(source) ? 'needs auth' : 'inactive';
  }

  #takeUnshownFeatures(): Map<string, string[]> {
    const unshown = new Map<string, string[]>();
    for (const slug of [...this.#activeSlugs].sort()) {
      const lines = this.#featuresShownSlugs.has(slug) ? [] : this.formatSourceFeatures(slug);
      // A source with nothing to show is not marked, so it is asked again at the next message, and
      // features that become known later still appear.
      if (lines.length === 0) continue;
      unshown.set(slug, lines);
      this.#featuresShownSlugs.add(slug);
    }
    return unshown;
  }

  #formatIssues(): string[] {
    // Independent of the seen sets: an issue is repeated in each message until the connection
    // status changes or the source is no longer intended.
    return this.#allSources
      .filter(({ config }) => this.#intendedSlugs.has(config.slug))
      .flatMap((source) => {
        const { slug, connectionStatus, connectionError } = source.config;
        if (connectionStatus !== 'needs_auth' && connectionStatus !== 'failed') return [];
        // The status needs no escaping, since the check above leaves only two fixed words.
        const opening = `<source_issue source="${escapePromptXmlAttr(slug)}" status="${connectionStatus}">`;
        const error = connectionError ? [`Error: ${sanitizePromptBody(connectionError, SOURCE_PROMPT_TAGS)}`] : [];
        return [[opening, ...error, '', ...this.#adviseOnIssue(source), '</source_issue>'].join('\n')];
      });
  }

  #adviseOnIssue(source: LoadedSource): string[] {
    // The configured way of signing in decides before the transport does, so the advice on local
    // servers is reached only by a source without an auth tool.
    const authTool = this.getAuthToolName(source);
    if (authTool) {
      return [
        'This source requires re-authentication. The user may have revoked access or the token expired.',
        `To fix: Re-authenticate using ${authTool}.`,
      ];
    }
    if (source.config.type === 'mcp' && source.config.mcp?.transport === 'stdio') {
      return [
        'This is a local MCP server that is not responding. The server process may need to be restarted.',
        'To fix: Check if the server command/path is correct and the process can start.',
      ];
    }
    return [
      "This source's server is unreachable. It may be down or the URL may have changed.",
      'To fix: Check the server URL and network connectivity. Use WebSearch to verify the endpoint is correct.',
    ];
  }

  /** What the source's server offers beyond tools; the texts come from that server. */
  formatSourceFeatures(slug: string): string[] {
    const features = this.#config.getSourceFeatures?.(slug);
    if (!features) return [];
    const resources = [
      countLabel(features.resources, 'resource'),
      countLabel(features.resourceTemplates, 'resource template'),
    ].filter((label) => label !== undefined);
    const prompts = countLabel(features.prompts, 'prompt');

    const lines: string[] = [];
    if (resources.length > 0 || prompts) {
      // Names only the list tools that have something to list. Three resources and one prompt give
      // `Offers 3 resources, 1 prompt (source_list_resources / source_list_prompts)`.
      const tools = [resources.length > 0 && 'source_list_resources', prompts && 'source_list_prompts'];
      const offers = prompts ? [...resources, prompts] : resources;
      lines.push(`  Offers ${offers.join(', ')} (${tools.filter(Boolean).join(' / ')})`);
    }
    // Joins the server's text into one line; text made of whitespace alone becomes empty and adds
    // no line.
    const instructions = features.instructions?.replace(/\s+/g, ' ').trim();
    if (instructions) lines.push(`  Server instructions: ${promptLine(shorten(instructions))}`);
    return lines;
  }

  /** The session tool that signs the source in again. */
  getAuthToolName({ config }: LoadedSource): string | undefined {
    if (config.type === 'mcp') {
      if (config.mcp?.authType === 'oauth') return 'source_oauth_trigger';
      return config.mcp?.authType === 'bearer' ? 'source_credential_prompt' : undefined;
    }
    const authType = config.type === 'api' ? config.api?.authType : undefined;
    if (!authType || authType === 'none') return undefined;
    // For these providers the provider picks the tool, whatever the auth type is, as long as there
    // is one: `google` gives `source_google_oauth_trigger`.
    if (['google', 'slack', 'microsoft'].includes(config.provider)) return `source_${config.provider}_oauth_trigger`;
    return authType === 'oauth' ? 'source_oauth_trigger' : 'source_credential_prompt';
  }

  /** Recognises the error of a tool whose source exists but is not active. */
  detectInactiveSourceToolError(toolName: string, errorMessage: string): InactiveSourceToolError | undefined {
    // A name found in the "No tool available" message comes before the caller's own. The last
    // pattern matters only when that one is empty.
    const candidate =
      /No (?:such )?tool available:\s*([^\s<]+)/i.exec(errorMessage)?.[1] ||
      toolName ||
      /Tool\s+['"`]([^'"`]+)['"`]\s+not found/i.exec(errorMessage)?.[1];
    if (!candidate) return undefined;
    const slugs = this.#allSources.map(({ config }) => config.slug);
    const sourceSlug = parseMcpToolName(candidate, slugs)?.sourceSlug;
    // A source that is intended but whose server failed is also reported, since only the active
    // set counts. For an active source the error must have another cause, so the result is
    // undefined.
    const isInactive = sourceSlug && slugs.includes(sourceSlug) && !this.#activeSlugs.has(sourceSlug);
    return isInactive ? { sourceSlug, toolName: candidate } : undefined;
  }

  sourceNeedsAuthentication(source: LoadedSource): boolean {
    return this.#config.sourceNeedsAuthentication?.(source) ?? false;
  }
}

function promptLine(value: string): string {
  return sanitizePromptLine(value, SOURCE_PROMPT_TAGS);
}

function needsGuide({ config, guide }: LoadedSource): boolean {
  // An empty guide counts as none, so no guide path is shown for it.
  return Boolean(guide?.raw) && !GUIDE_EXEMPT_SLUGS.has(config.slug);
}

function countLabel(count: SourceFeatureCount | undefined, noun: string): string | undefined {
  if (!count?.count) return undefined;
  // "1+" means more than one, so it takes the plural: `1+ prompts`, but `1 prompt`. A count of
  // zero was already dropped above.
  const isOne = count.count === 1 && !count.more;
  return `${count.count}${count.more ? '+' : ''} ${noun}${isOne ? '' : 's'}`;
}

function shorten(text: string): string {
  if (text.length <= MAX_SERVER_INSTRUCTIONS_CHARS) return text;
  // Leaves one of the 600 characters for the ellipsis, and trims so that no space stands before
  // it.
  return `${cutText(text, MAX_SERVER_INSTRUCTIONS_CHARS - 1).trimEnd()}…`;
}
