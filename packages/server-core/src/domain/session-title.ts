/** A message's own words: without markup, edit requests and mentions of skills, sources and files. */
export function sanitizeForTitle(message: string): string {
  return message
    .replace(/<edit_request>[\s\S]*?<\/edit_request>/g, '')
    .replace(/<[^>]+>/g, '')
    .replace(/\[skill:(?:[\w .-]+:)?[\w-]+\]/g, '')
    .replace(/\[source:[\w-]+\]/g, '')
    .replace(/\[(?:file|folder):[^\]]+\]/g, '')
    .replace(/\s+/g, ' ')
    .trim();
}
