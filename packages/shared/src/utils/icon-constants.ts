/** Extensions of icon files, best first. */
export const ICON_EXTENSIONS = ['.svg', '.png', '.jpg', '.jpeg', '.ico', '.webp', '.gif'] as const;

const EMOJI_ELEMENT = String.raw`(?:\p{Emoji_Presentation}|\p{Emoji}\uFE0F)`;
const EMOJI_REGEX = new RegExp(`^${EMOJI_ELEMENT}(?:\\u200D${EMOJI_ELEMENT})*$`, 'u');

/** Whether a text is one emoji, which may be joined from several. */
export function isEmoji(text: string): boolean {
  return text.length <= 20 && EMOJI_REGEX.test(text);
}

export function isIconUrl(text: string): boolean {
  return text.startsWith('http://') || text.startsWith('https://');
}

/** Whether a value is drawn code or a path, neither of which an icon may be. */
export function isInvalidIconValue(text: string): boolean {
  return /^[<./]/.test(text);
}
