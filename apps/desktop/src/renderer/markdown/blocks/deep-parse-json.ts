/** Like `JSON.parse`, but numbers that it would round, such as long ids, come whole. */
export function parseJson(text: string): unknown {
  return JSON.parse(text, (_key, value: unknown, { source = '' }: { source?: string } = {}) =>
    typeof value === 'number' && !Number.isSafeInteger(value) && /^-?\d+$/.test(source) ? BigInt(source) : value,
  );
}

/** The text of what `parseJson` has read, indented. */
export function formatJson(value: unknown): string {
  const mark = '\u0000';
  const text = JSON.stringify(value, (_key, each) => (typeof each === 'bigint' ? mark + each : each), 2);
  return text.replace(/"\\u0000(-?\d+)"/g, '$1');
}

/** Opens JSON that stands as text inside of JSON. */
export function deepParseJson(value: unknown): unknown {
  if (typeof value === 'string') {
    const text = value.trim();
    if (!/^(?:\{[\s\S]*\}|\[[\s\S]*\])$/.test(text)) return value;
    try {
      return deepParseJson(parseJson(text));
    } catch {
      return value;
    }
  }
  if (Array.isArray(value)) return value.map(deepParseJson);
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, each]) => [key, deepParseJson(each)]));
}
