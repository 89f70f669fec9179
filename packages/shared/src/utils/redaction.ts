/**
 * Replaces secrets with a fixed marker in URLs, nested values, headers and flat records. The URL
 * and deep-value functions return something new, while those named "InPlace" change the object
 * they are given. Headers go by an exact list of names, other keys by a pattern.
 */
const REDACTED_VALUE = '[REDACTED]';
const MAX_REDACTION_DEPTH = 8;
/**
 * Matches anywhere in a name, so "apiKey" is caught, but "monkey" is as well.
 */
const SENSITIVE_KEY_PATTERN = /token|key|secret|password|credential|auth|cookie/i;
const SENSITIVE_HEADER_NAMES = new Set(['authorization', 'proxy-authorization', 'cookie', 'set-cookie', 'x-api-key']);

/** A URL for a log line: without user, fragment and the values of its query. */
export function redactUrlForLog(url: string): string {
  if (!URL.canParse(url)) return '[unparseable-url]';
  const { protocol, host, pathname, searchParams } = new URL(url);
  // `origin` is "null" for schemes of our own.
  const origin = host ? `${protocol}//${host}` : protocol;
  // A repeated name appears once: "a=1&b=2&a=3" leaves one "a" and one "b".
  const query = [...new Set(searchParams.keys())].map((name) => `${name}=${REDACTED_VALUE}`).join('&');
  return `${origin}${pathname}${query && `?${query}`}`;
}

/** A deep copy without the values of sensitive keys. */
export function redactSensitiveValues(value: unknown): unknown {
  return redact(value, 0, new Set());
}

function redact(value: unknown, depth: number, ancestors: Set<object>): unknown {
  if (typeof value !== 'object' || value === null) return value;
  // The outermost value has depth 0, so containers at depth 8 are cut off; plain values there have
  // already been returned.
  if (depth >= MAX_REDACTION_DEPTH) return '[MaxDepth]';
  if (ancestors.has(value)) return '[Circular]';
  ancestors.add(value);
  try {
    if (Array.isArray(value)) return value.map((item) => redact(item, depth + 1, ancestors));
    const redactMember = ([key, member]: [string, unknown]) => [
      key,
      isSensitiveKeyName(key) ? REDACTED_VALUE : redact(member, depth + 1, ancestors),
    ];
    return Object.fromEntries(Object.entries(value).map(redactMember));
  } finally {
    // Only containers around the current one count as a circle; without this, an object used twice
    // side by side would be marked circular.
    ancestors.delete(value);
  }
}

export function redactSensitiveHeadersInPlace(headers: Record<string, unknown>): void {
  for (const [name, value] of Object.entries(headers)) {
    // Null and undefined stay, so an unset header does not look like a set one.
    if (value != null && SENSITIVE_HEADER_NAMES.has(name.toLowerCase())) headers[name] = REDACTED_VALUE;
  }
}

/**
 * One level deep.
 * @contract
 */
export function redactSensitiveKeysInPlace(record: Record<string, unknown>): void {
  for (const key of Object.keys(record)) {
    if (isSensitiveKeyName(key)) record[key] = REDACTED_VALUE;
  }
}

/** @contract */
export function isSensitiveKeyName(key: string): boolean {
  return SENSITIVE_KEY_PATTERN.test(key);
}
