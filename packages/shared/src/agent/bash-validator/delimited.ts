/**
 * Length of a text up to its closing delimiter, as sed and awk read it. Nothing when it never closes, or when the
 * delimiter stands inside brackets (`[/]`) or these are not closed as usual (`[[:x]`), where versions differ.
 */
export function findClosingDelimiter(text: string, delimiter: string, kind: 'regex' | 'text'): number | undefined {
  let bracket = false;
  for (let at = 0; at < text.length; at += 1) {
    const char = text.charAt(at);
    if (char === '\\') {
      at += 1;
    } else if (char === delimiter) {
      return bracket ? undefined : at;
    } else if (char === '\n') {
      return undefined;
    } else if (kind === 'regex' && char === '[' && !bracket) {
      bracket = true;
      if (text.charAt(at + 1) === '^') at += 1;
      if (text.charAt(at + 1) === ']') at += 1;
    } else if (bracket && /^\[[:.=]/.test(text.slice(at, at + 2))) {
      const characterClass = /^\[:[a-z]+:\]/.exec(text.slice(at, at + 12))?.[0];
      if (!characterClass) return undefined;
      at += characterClass.length - 1;
    } else if (char === ']') {
      bracket = false;
    }
  }
  return undefined;
}
