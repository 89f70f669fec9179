/**
 * A request to a model endpoint. A name and a password that stand in the address go along as a header: `fetch` refuses
 * them there, with an error that repeats them.
 */
export function fetchFromEndpoint(baseUrl: string, path: string, init: RequestInit): Promise<Response> {
  const url = new URL(baseUrl.trim().replace(/\/+$/, '') + path);
  const headers = new Headers(init.headers);
  if (url.username && !headers.has('authorization')) {
    const account = decodeURIComponent(`${url.username}:${url.password}`);
    headers.set('authorization', `Basic ${Buffer.from(account).toString('base64')}`);
  }
  url.username = '';
  url.password = '';
  return fetch(url, { ...init, headers });
}
