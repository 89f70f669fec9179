/** Opens JSON that stands as text inside of JSON. */
export function deepParseJson(value: unknown): unknown {
  if (typeof value === 'string') {
    const text = value.trim();
    if (!/^(?:\{[\s\S]*\}|\[[\s\S]*\])$/.test(text)) return value;
    try {
      return deepParseJson(JSON.parse(text));
    } catch {
      return value;
    }
  }
  if (Array.isArray(value)) return value.map(deepParseJson);
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, each]) => [key, deepParseJson(each)]));
}
