/**
 * Writes out what no reader sees. Some of these characters turn the order of a text round, so that a command would read as
 * another one than runs. Line breaks and tabs stay, and what joins the parts of an emoji.
 */
export function showHiddenCharacters(text: string): string {
  return text.replace(
    /(?!\r?\n|[\t\u200c\u200d])[\p{Cc}\p{Cf}]/gu,
    (character) => `\\u{${character.codePointAt(0)?.toString(16)}}`,
  );
}
