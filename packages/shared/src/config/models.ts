/**
 * Holds the table of known Claude models and translates between the ways a model id can be
 * written: bare, with the "omni/" prefix, retired, or as an Amazon Bedrock id with or without a
 * region. Most look-ups first replace a retired id, then reduce a Bedrock id to its bare form, and
 * only then search the table. Ids that no table knows pass through unchanged, and names are then
 * derived from their text. The maps are built once while the module loads, so the constants must
 * stay in an order where each one follows those it reads.
 */
export type ModelProvider = 'anthropic' | 'omni';

/** One entry of a model list: of the table below, of a connection, of what a provider answers. */
export interface ModelDefinition {
  /** The id sent to the provider. Ids of the multi-provider backend begin with "omni/". */
  id: string;
  name: string;
  /** Family name, shared by several entries ("Opus"). */
  shortName: string;
  description: string;
  /** Translation key that a window prefers to `description`. */
  descriptionKey?: string;
  provider: ModelProvider;
  /** In tokens. */
  contextWindow: number;
  /** The model rejects requests with thinking switched off. */
  thinkingAlwaysOn?: boolean;
  /**
   * Entries of the table below leave this unset.
   */
  supportsThinking?: boolean;
  /** Per-model switch for image input, on compatible endpoints only. */
  supportsImages?: boolean;
}

const MILLION = 1_000_000;

/** The newest model of a family stands first: look-ups by short name take the first match. */
export const MODEL_REGISTRY: readonly ModelDefinition[] = [
  {
    ...claude('claude-opus-5-5', 'Opus 5.5', 'Most capable for complex work', 'model.opusDesc', MILLION),
    thinkingAlwaysOn: true,
  },
  claude('claude-opus-5', 'Opus 5', 'Previous Opus generation', 'model.opusDesc', MILLION),
  claude('claude-opus-4-8', 'Opus 4.8', 'Previous Opus generation', 'model.opusDesc', MILLION),
  claude('claude-opus-4-7', 'Opus 4.7', 'Previous Opus generation', 'model.opusDesc', MILLION),
  claude('claude-opus-4-6', 'Opus 4.6', 'Previous Opus release', 'model.opusDesc', 200_000),
  {
    ...claude(
      'claude-sonnet-5-5',
      'Sonnet 5.5',
      'Best combination of speed and intelligence',
      'model.sonnetDesc',
      MILLION,
    ),
    thinkingAlwaysOn: true,
  },
  claude('claude-sonnet-5', 'Sonnet 5', 'Previous Sonnet generation', 'model.sonnetDesc', MILLION),
  claude('claude-sonnet-4-6', 'Sonnet 4.6', 'Previous Sonnet generation', 'model.sonnetDesc', 200_000),
  {
    ...claude('claude-haiku-5-5', 'Haiku 5.5', 'Fastest for quick answers', 'model.haikuDesc', MILLION),
    thinkingAlwaysOn: true,
  },
  claude('claude-haiku-4-5-20251001', 'Haiku 4.5', 'Previous Haiku generation', 'model.haikuDesc', 200_000),
  {
    ...claude('claude-fable-5-1', 'Fable 5.1', 'Next-generation model for complex work', 'model.fableDesc', MILLION),
    thinkingAlwaysOn: true,
  },
  {
    ...claude('claude-fable-5', 'Fable 5', 'Previous Fable generation', 'model.fableDesc', MILLION),
    thinkingAlwaysOn: true,
  },
];

export const ANTHROPIC_MODELS: readonly ModelDefinition[] = MODEL_REGISTRY.filter((m) => m.provider === 'anthropic');

/** Model of new Anthropic connections. Changing it alone changes no stored connection. */
export const DEFAULT_MODEL = getModelIdByShortName('Opus');

/**
 * Keys carry no "omni/" prefix. The look-up is exact and runs once, so each regional form needs
 * its own row and a replacement must not itself be a retired id.
 */
const RETIRED_MODELS: ReadonlyMap<string, string> = new Map([
  ['claude-opus-4-5-20251101', 'claude-opus-4-8'],
  ['anthropic.claude-opus-4-5-20251101-v1:0', 'anthropic.claude-opus-4-8'],
  ['anthropic.claude-opus-4-7-v1', 'anthropic.claude-opus-4-7'],
  ['us.anthropic.claude-opus-4-5-20251101-v1:0', 'us.anthropic.claude-opus-4-8'],
  ['us.anthropic.claude-opus-4-7-v1', 'us.anthropic.claude-opus-4-7'],
  ['eu.anthropic.claude-opus-4-5-20251101-v1:0', 'eu.anthropic.claude-opus-4-8'],
  ['eu.anthropic.claude-opus-4-7-v1', 'eu.anthropic.claude-opus-4-7'],
  ['global.anthropic.claude-opus-4-7-v1', 'global.anthropic.claude-opus-4-7'],
  ['deepseek-v4-flash', 'deepseek-flash'],
  ['deepseek-v4-flash-vision-exp', 'deepseek-flash'],
]);

/** Bare id to the Amazon Bedrock id without a region prefix. */
const BEDROCK_BASE_IDS: Readonly<Record<string, string>> = {
  'claude-opus-5-5': 'anthropic.claude-opus-5-5',
  'claude-opus-5': 'anthropic.claude-opus-5',
  'claude-opus-4-8': 'anthropic.claude-opus-4-8',
  'claude-opus-4-7': 'anthropic.claude-opus-4-7',
  'claude-opus-4-6': 'anthropic.claude-opus-4-6-v1',
  'claude-opus-4-5-20251101': 'anthropic.claude-opus-4-5-20251101-v1:0',
  'claude-sonnet-5-5': 'anthropic.claude-sonnet-5-5',
  'claude-sonnet-5': 'anthropic.claude-sonnet-5',
  'claude-sonnet-4-6': 'anthropic.claude-sonnet-4-6',
  'claude-sonnet-4-5-20250929': 'anthropic.claude-sonnet-4-5-20250929-v1:0',
  'claude-haiku-5-5': 'anthropic.claude-haiku-5-5',
  'claude-haiku-4-5-20251001': 'anthropic.claude-haiku-4-5-20251001-v1:0',
  'claude-fable-5-1': 'anthropic.claude-fable-5-1',
  'claude-fable-5': 'anthropic.claude-fable-5',
};

/** These two have no inference profile with the prefix "global.". */
const WITHOUT_GLOBAL_PROFILE = new Set(['claude-opus-4-5-20251101', 'claude-sonnet-4-5-20250929']);

/**
 * Reverse of the table above, with one key for each prefix. Opus 4.7 is added a second time
 * because its base id also occurs with "-v1", and the record holds just one base id for a model.
 */
const BEDROCK_TO_BARE: ReadonlyMap<string, string> = new Map(
  [...Object.entries(BEDROCK_BASE_IDS), ['claude-opus-4-7', 'anthropic.claude-opus-4-7-v1'] as const].flatMap(
    ([bare, base]) => {
      // The empty prefix keeps the base id itself as a key: "anthropic.claude-opus-5" leads to
      // "claude-opus-5" just as "us.anthropic.claude-opus-5" does.
      const prefixes = WITHOUT_GLOBAL_PROFILE.has(bare) ? ['', 'us.', 'eu.'] : ['', 'us.', 'eu.', 'global.'];
      return prefixes.map((prefix) => [prefix + base, bare] as const);
    },
  ),
);

/**
 * Accepts bare and base ids and always answers with "us."; toBedrockNativeId swaps that for the
 * wanted region. Ids that already have a region are no keys here, which is why they stay
 * untouched.
 */
const BEDROCK_MODEL_MAP: ReadonlyMap<string, string> = new Map(
  Object.entries(BEDROCK_BASE_IDS).flatMap(([bare, base]) => [
    [bare, `us.${base}`] as const,
    [base, `us.${base}`] as const,
  ]),
);

export const OMNI_PREFIX = 'omni/';

export function stripOmniPrefix(id: string): string {
  return id.startsWith(OMNI_PREFIX) ? id.slice(OMNI_PREFIX.length) : id;
}

/**
 * Looks up the id without "omni/" and puts the prefix back if there was one:
 * "omni/deepseek-v4-flash" becomes "omni/deepseek-flash".
 */
export function normalizeDeprecatedModelId(id: string): string {
  const bare = stripOmniPrefix(id);
  const replacement = RETIRED_MODELS.get(bare);
  if (!replacement) return id;
  return bare === id ? replacement : OMNI_PREFIX + replacement;
}

export function bedrockToBareId(id: string): string {
  return BEDROCK_TO_BARE.get(id) ?? id;
}

/**
 * The entry's id can differ from the one asked for: "claude-opus-4-5-20251101" yields the entry of
 * "claude-opus-4-8". An id with "omni/" finds nothing, so callers strip the prefix first if they
 * want the Claude entry.
 */
export function getModelById(id: string): ModelDefinition | undefined {
  const normalized = normalizeDeprecatedModelId(id);
  const bare = bedrockToBareId(normalized);
  return MODEL_REGISTRY.find((m) => m.id === normalized) ?? MODEL_REGISTRY.find((m) => m.id === bare);
}

export function findModelIdByShortName(shortName: string): string | undefined {
  return MODEL_REGISTRY.find((m) => m.shortName === shortName)?.id;
}

/**
 * Also runs while the module loads, for DEFAULT_MODEL: a table without an "Opus" entry would make
 * the import itself throw.
 */
export function getModelIdByShortName(shortName: string): string {
  const id = findModelIdByShortName(shortName);
  if (!id) throw new Error(`Model not found: ${shortName}`);
  return id;
}

export function getDefaultSummarizationModel(): string {
  return findModelIdByShortName('Haiku') ?? DEFAULT_MODEL;
}

export function getModelDisplayName(id: string): string {
  return getModelById(id)?.name ?? deriveDisplayName(id);
}

/**
 * A known model gives its family name alone, an id with a slash the part after the last one. The
 * fallback to the id covers an id that ends in a slash. Other ids get a derived name that includes
 * the version.
 */
export function getModelShortName(id: string): string {
  const known = getModelById(id);
  if (known) return known.shortName;
  if (id.includes('/')) return id.slice(id.lastIndexOf('/') + 1) || id;
  return deriveDisplayName(id);
}

export function getModelContextWindow(id: string): number | undefined {
  return getModelById(id)?.contextWindow;
}

export function getModelProvider(id: string): ModelProvider | undefined {
  return getModelById(id)?.provider;
}

/**
 * Judges by the text alone, so models outside the table count too. The three tests cover
 * "claude-opus-5", "omni/claude-opus-5" and "us.anthropic.claude-opus-5".
 */
export function isClaudeModel(id: string): boolean {
  const lower = id.toLowerCase();
  return lower.startsWith('claude-') || lower.includes('/claude') || lower.includes('.claude');
}
export function isAdaptiveThinkingAlwaysOnModel(id: string): boolean {
  const bare = stripOmniPrefix(id);
  const entry =
    getModelById(bare) ??
    // A region prefix that the reverse table doesn't know ("apac.anthropic.").
    MODEL_REGISTRY.find((m) => m.thinkingAlwaysOn && bare.endsWith(`.${m.id}`));
  // An entry without the flag falls through to the pattern as well. "claude-opus-5" stays false
  // because the pattern wants "-5-5", and the word boundary keeps out a longer number such as
  // "-5-50".
  return entry?.thinkingAlwaysOn ?? /claude-fable|claude-mythos|claude-(?:opus|sonnet|haiku)-5-5\b/i.test(id);
}

/** Ids that are no Claude ids, or that carry a region prefix already, come back as they are. */
export function toBedrockNativeId(id: string, regionPrefix = 'us'): string {
  // Retired ids must go first: "claude-opus-4-5-20251101" has a Bedrock id of its own, but is to
  // end up as "us.anthropic.claude-opus-4-8".
  const normalized = normalizeDeprecatedModelId(id);
  const native = BEDROCK_MODEL_MAP.get(normalized);
  return native ? native.replace(/^us\./, `${regionPrefix}.`) : normalized;
}

/**
 * Not an exact inverse of toBedrockNativeId: a retired Bedrock id comes back as the bare id of its
 * successor.
 */
export function fromBedrockNativeId(id: string): string {
  return bedrockToBareId(normalizeDeprecatedModelId(id));
}

/**
 * "eu-west-1" gives "eu"; any other region, or none, gives "us".
 */
export function deriveBedrockRegionPrefix(awsRegion?: string): 'eu' | 'us' {
  return awsRegion?.startsWith('eu-') ? 'eu' : 'us';
}

/**
 * Has to remain a function declaration: the table above calls it before this point is reached,
 * which works only through hoisting.
 */
function claude(
  id: string,
  name: string,
  description: string,
  descriptionKey: string,
  contextWindow: number,
): ModelDefinition {
  // The name needs a space: "Opus 5.5" gives "Opus", but without one indexOf returns -1 and the
  // last letter is cut off.
  const shortName = name.slice(0, name.indexOf(' '));
  return { id, name, shortName, description, descriptionKey, provider: 'anthropic', contextWindow };
}

/** "claude-opus-4-1-20250805" reads "Opus 4.1". */
function deriveDisplayName(id: string): string {
  // The Bedrock form is reduced first because its "-v1:0" would hide the date from the pattern,
  // which matches only at the end.
  const [family, ...version] = fromBedrockNativeId(id)
    .replace('claude-', '')
    .replace(/-\d{8}$/, '')
    .split('-');
  if (!family) return id;
  const name = family.charAt(0).toUpperCase() + family.slice(1);
  return version.length ? `${name} ${version.join('.')}` : name;
}
