declare module 'incr-regex-package' {
  /** Matches a text from its start, one character at a time. */
  export class IREGEX {
    /** Throws for expressions that it does not support, look-ahead for one. */
    constructor(expression: string);
    /** Makes it ready for another text. */
    reset(): void;
    /** Whether all of the text was accepted, how many leading characters were, and those characters. */
    matchStr(text: string): [accepted: boolean, count: number, prefix: string | undefined];
  }
}
