/** How the values of several headers are stored as one secret. One single, expected header is stored bare. */
export function serializeHeaderCredential(headers: Readonly<Record<string, string>>, headerName?: string): string {
  const [first, ...others] = Object.entries(headers);
  if (first && others.length === 0 && first[0] === headerName) return first[1];
  return JSON.stringify(headers);
}
