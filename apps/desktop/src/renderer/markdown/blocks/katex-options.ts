/** A formula comes from a model: no links, classes or pictures, and nothing larger than the page. */
export const KATEX_OPTIONS = {
  throwOnError: false,
  trust: false,
  // Chinese in a formula is no reason for a warning.
  strict: false,
  maxSize: 50,
  // In place of a red source; the style sheet has another one for a formula that is still being written.
  errorColor: 'var(--formula-error, var(--destructive-text))',
} as const;
