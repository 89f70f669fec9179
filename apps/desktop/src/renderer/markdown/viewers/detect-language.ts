const SIGNS: readonly (readonly [language: string, sign: RegExp])[] = [
  ['html', /^\s*<(?:!doctype html|html|head|body|div)\b/i],
  ['xml', /^\s*<(?:\?xml|[a-z][\w:-]*[\s>])/i],
  ['diff', /^(?:diff --git |--- .*\n\+\+\+ |@@ -\d)/m],
  ['python', /^#!.*python|^(?:def \w+\(.*\).*:|from [\w.]+ import |class \w+.*:)$/m],
  ['javascript', /^#!.*node/],
  ['bash', /^#!.*sh\b/],
  ['markdown', /^(?:#{1,6} \S|```)/m],
  ['sql', /^\s*(?:select\s[\s\S]+\sfrom|insert into|create table|update\s\S+\sset)\b/i],
  ['typescript', /^(?:import .* from ['"]|export |(?:const|let|function|interface|type) \w+)/m],
  ['yaml', /^(?:---\n)?[\w-]+:(?: .*)?\n(?:[\w-]+:|\s+\S+:|\s*- )/],
];

/** Only the beginning decides. */
const SAMPLE_LENGTH = 4000;

/** What a text without a name is probably written in; "text" when nothing tells. */
export function detectLanguage(text: string): string {
  if (/^\s*[[{]/.test(text)) {
    try {
      JSON.parse(text);
      return 'json';
    } catch {
      // Only looks like it.
    }
  }
  const sample = text.slice(0, SAMPLE_LENGTH);
  return SIGNS.find(([, sign]) => sign.test(sample))?.[0] ?? 'text';
}
