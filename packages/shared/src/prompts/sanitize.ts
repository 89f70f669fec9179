/** A value that stands on one line of a prompt block: no control characters, and no closing tag of the given blocks. */
export function sanitizePromptLine(value: string, tagNames: readonly string[] = []): string {
  return defangClosingTags(value.replace(/[\u0000-\u001f\u007f]/g, ''), tagNames);
}

/** Like `sanitizePromptLine` for text of several lines: tabs and line breaks stay. */
export function sanitizePromptBody(value: string, tagNames: readonly string[] = []): string {
  return defangClosingTags(value.replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g, ''), tagNames);
}

/** A value inside the double quotes of a tag's attribute. */
export function escapePromptXmlAttr(value: string): string {
  return value
    .replace(/[\u0000-\u001f\u007f]/g, '')
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;');
}

/** Replaces the user information of every URL in the text by "***". */
export function redactPromptUrlCredentials(value: string): string {
  return value.replace(/([a-z][a-z0-9+.-]*:\/\/)[^\s/@]+@/gi, '$1***@');
}

function defangClosingTags(value: string, tagNames: readonly string[]): string {
  let result = value;
  for (const name of tagNames) {
    const closingTag = new RegExp(`<\\s*/\\s*${escapeRegExp(name)}\\s*>`, 'gi');
    result = result.replace(closingTag, () => `&lt;/${name}&gt;`);
  }
  return result;
}

function escapeRegExp(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
}
