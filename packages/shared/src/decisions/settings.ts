/**
 * Holds the rules for the settings of the decision model: their defaults, their limits and how a
 * change is applied. What is stored stays partial, and normalizing fills the gaps and replaces
 * invalid values at the time of reading. Merging applies a patch to the stored form and returns
 * that same partial form, so defaults aren't written out along with a change. Both paths share the
 * small checks at the end.
 */
const PROVIDER_IDS = ['typesafe', 'openrouter', 'vercel-ai-gateway', 'doru', 'custom'] as const;

export type DecisionProviderId = (typeof PROVIDER_IDS)[number];

/**
 * The keys are also the list of known features: the type is derived from them, and `knownSwitches`
 * drops names that aren't here.
 */
const DEFAULT_FEATURES = {
  decideTool: true,
  taskVerdicts: true,
  semanticLabels: true,
  turnOutcome: false,
  guardedMode: false,
  riskBadges: false,
  automationConditions: false,
  taskRepairs: false,
  smartTitles: false,
  adaptiveThinking: false,
  midTurnMessages: false,
  largeResults: false,
  suggestions: false,
};

/** What may use the decision model, each with a switch of its own. */
export type DecisionLayerFeature = keyof typeof DEFAULT_FEATURES;

const DEFAULT_DEADLINE_MS = 1500;

export interface DecisionLayerSettings {
  enabled: boolean;
  provider: DecisionProviderId;
  /** Default deadline of a call, 250 to 60,000 ms. */
  deadlineMs: number;
  features: Record<DecisionLayerFeature, boolean>;
  /** The connection whose API key is reused; it then decides the provider. */
  connectionSlug?: string;
  baseUrl?: string;
  model?: string;
}

/** The member `decisionLayer` of `config.json`: what was ever set. Read it only through `normalizeDecisionLayerSettings`. */
export type StoredDecisionLayer = Partial<Omit<DecisionLayerSettings, 'features'>> & {
  features?: Partial<DecisionLayerSettings['features']>;
};

/** A change of the settings. For the three texts, null or "" removes the stored one. */
export type DecisionLayerPatch = Omit<StoredDecisionLayer, TextKey> & { [K in TextKey]?: string | null };

/**
 * Drives the loops in both functions and the patch type, so a further text setting must be added
 * here as well as to the interface.
 */
const TEXT_KEYS = ['connectionSlug', 'baseUrl', 'model'] as const;
type TextKey = (typeof TEXT_KEYS)[number];

export function normalizeDecisionLayerSettings(stored: StoredDecisionLayer = {}): DecisionLayerSettings {
  // Values are checked at run time despite their types, so a wrong one falls back to its default
  // instead of failing. Only a literal true enables the layer.
  const settings: DecisionLayerSettings = {
    enabled: stored.enabled === true,
    provider: isDecisionProviderId(stored.provider) ? stored.provider : 'typesafe',
    deadlineMs: cleanDeadline(stored.deadlineMs),
    features: { ...DEFAULT_FEATURES, ...knownSwitches(stored.features) },
  };
  for (const key of TEXT_KEYS) {
    const text = cleanString(stored[key]);
    if (text) settings[key] = text;
  }
  return settings;
}

export function mergeDecisionLayerSettings(
  stored: StoredDecisionLayer | undefined,
  patch: DecisionLayerPatch,
): StoredDecisionLayer {
  // A shallow copy is enough to leave `stored` untouched, because `features` is replaced below,
  // not changed in place.
  const merged = { ...stored };
  // A missing stored provider counts as "typesafe", so choosing that one explicitly is no change
  // and keeps address and model.
  const newProvider = isDecisionProviderId(patch.provider) && patch.provider !== (stored?.provider ?? 'typesafe');
  // `in` tells a patch that clears the connection with null from one that doesn't mention it.
  const newConnection =
    'connectionSlug' in patch && cleanString(patch.connectionSlug) !== cleanString(stored?.connectionSlug);
  // Address and model belong to the server that was chosen before.
  if (newProvider || newConnection) {
    delete merged.baseUrl;
    delete merged.model;
  }

  // The patch is applied after the removal above, so an address or model sent together with a new
  // provider is kept.
  if (typeof patch.enabled === 'boolean') merged.enabled = patch.enabled;
  if (isDecisionProviderId(patch.provider)) merged.provider = patch.provider;
  if (typeof patch.deadlineMs === 'number') merged.deadlineMs = cleanDeadline(patch.deadlineMs);
  for (const key of TEXT_KEYS) {
    const text = cleanString(patch[key]);
    if (text) merged[key] = text;
    else if (patch[key] === null || patch[key] === '') delete merged[key];
  }
  // Merges switch by switch: a patch with one feature leaves the others as they were stored.
  if (patch.features) merged.features = { ...merged.features, ...knownSwitches(patch.features) };
  return merged;
}

function isDecisionProviderId(value: unknown): value is DecisionProviderId {
  return PROVIDER_IDS.some((id) => id === value);
}

function knownSwitches(features: StoredDecisionLayer['features']): Partial<DecisionLayerSettings['features']> {
  const entries = Object.entries(features ?? {});
  return Object.fromEntries(
    entries.filter(([name, value]) => Object.hasOwn(DEFAULT_FEATURES, name) && typeof value === 'boolean'),
  );
}

function cleanString(value: unknown): string | undefined {
  return (typeof value === 'string' && value.trim()) || undefined;
}

function cleanDeadline(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return DEFAULT_DEADLINE_MS;
  // For example, 100 becomes 250, 1200.4 becomes 1200 and 90,000 becomes 60,000.
  return Math.min(60_000, Math.max(250, Math.round(value)));
}
