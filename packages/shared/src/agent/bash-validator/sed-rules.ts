import { findClosingDelimiter } from './delimited.ts';
import { type Argument, type OptionTable, scanArguments } from './options.ts';

const SED_OPTIONS: OptionTable = {
  flags: 'nErsuz',
  values: 'e',
  long: 'quiet silent regexp-extended separate unbuffered null-data posix debug sandbox help version expression=',
  refused: {
    '-i': 'sed -i edits files in place',
    '-f': 'sed -f runs a script that cannot be inspected',
    '--in-place': 'sed --in-place edits files',
    '--file': 'sed --file runs a script that cannot be inspected',
  },
};

const NOT_PRINT_STYLE =
  'sed script contains commands that may write files or run programs (only print-style commands are allowed)';

export function getDangerousSedReason(words: readonly string[]): string | undefined {
  const { refusal, scripts } = readSedArguments(words);
  if (refusal) return refusal;
  for (const script of scripts) {
    const reason = getUnsafeSedScriptReason(script.text);
    if (reason) return reason;
  }
  return undefined;
}

/** The scripts of a sed command, with their places among its arguments. */
export function readSedArguments(words: readonly string[]): { refusal?: string; scripts: Argument[] } {
  const { refusal, options, operands } = scanArguments('sed', words.slice(1), SED_OPTIONS);
  if (refusal) return { refusal, scripts: [] };
  const expressions = options.filter(({ name }) => name === '-e' || name === '--expression');
  return { scripts: expressions.length > 0 ? expressions : operands.slice(0, 1) };
}

/** Reads a script command by command, as sed does; whatever is not known to print or to edit the pattern space refuses. */
export function getUnsafeSedScriptReason(script: string): string | undefined {
  let rest = script;
  const take = (pattern: RegExp): string | undefined => {
    const match = pattern.exec(rest);
    if (!match) return undefined;
    rest = rest.slice(match[0].length);
    return match[0];
  };

  for (let isFirst = true; ; isFirst = false) {
    const separator = take(/^[\s;]+/) ?? '';
    if (rest === '') return undefined;
    // Anywhere else some versions take a "#" as part of a label and run what follows.
    if ((isFirst || /[;\n]/.test(separator)) && take(/^#[^\r\n]*/) !== undefined) continue;
    if (!takeAddresses()) return NOT_PRINT_STYLE;
    take(/^[ \t]*(?:![ \t!]*)?/);
    // A closing brace ends the command before it, so nothing has to separate the two.
    if (take(/^[{}]/)) continue;
    const flags = takeSubstitution();
    if (flags?.includes('e')) return 'sed s///e executes the pattern space as a shell command';
    if (flags?.includes('w')) return 'sed s///w writes to a file';
    const command =
      flags ??
      take(/^[=dDgGhHnNpPxzF]/) ??
      take(/^[lqQ][ \t]*\d*/) ??
      take(/^:[ \t]*\w+/) ??
      take(/^[btT][ \t]*\w*/) ??
      take(/^v[ \t]*[\d.]*/);
    if (command === undefined || !/^[ \t]*(?:$|[;\n}])/.test(rest)) return NOT_PRINT_STYLE;
    // Some versions take a brace as part of the label, and go on after the next blank.
    if (/^[:btT]/.test(command) && rest.startsWith('}') && !/^\}+[ \t]*(?:$|[;\n])/.test(rest)) return NOT_PRINT_STYLE;
  }

  function takeAddresses(): boolean {
    const first = takeAddress();
    if (first === 'none') return true;
    if (first === 'unclear') return false;
    if (take(/^[ \t]*,[ \t]*/) === undefined) return true;
    return take(/^[+~]\d+/) !== undefined || takeAddress() === 'taken';
  }

  function takeAddress(): 'taken' | 'none' | 'unclear' {
    if (take(/^(?:\d+(?:~\d+)?|\$)/) !== undefined) return 'taken';
    const opening = take(/^(?:\/|\\[!-/:-@^_`|~])/);
    if (opening === undefined) return 'none';
    if (!takeDelimited(opening.slice(-1), 'regex')) return 'unclear';
    take(/^[IM]*/);
    return 'taken';
  }

  /** The flags of an `s` command, or an empty text for `y`; nothing when neither stands here. */
  function takeSubstitution(): string | undefined {
    const opening = take(/^[sy][!-/:-@^_`|~]/);
    if (opening === undefined) return undefined;
    const delimiter = opening.slice(1);
    if (!takeDelimited(delimiter, 'regex') || !takeDelimited(delimiter, 'text')) return undefined;
    return opening.startsWith('y') ? '' : take(/^[gpIiMmew\d]*/);
  }

  function takeDelimited(delimiter: string, kind: 'regex' | 'text'): boolean {
    const end = findClosingDelimiter(rest, delimiter, kind);
    if (end === undefined) return false;
    rest = rest.slice(end + 1);
    return true;
  }
}
