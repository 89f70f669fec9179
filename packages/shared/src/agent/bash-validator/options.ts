/** The options of a program that are known to only read, and those known not to. */
export interface OptionTable {
  /** Short options without a value. */
  flags?: string;
  /** Short options whose value is the rest of the argument or the next one. */
  values?: string;
  /** Short options whose value, if any, is the rest of the argument. */
  attached?: string;
  /** `-5` as an option. */
  numbers?: boolean;
  /** Long options, separated by blanks: "name", "name=" with a value, "name?" with one only after "=". */
  long?: string;
  /** What to say about options that write or run something; any beginning of a long one counts as that option. */
  refused?: Record<string, string>;
  /** Options whose value may begin with a dash: search patterns. */
  dashValues?: readonly string[];
  /** What follows the first operand is no option. */
  stopsAtOperand?: boolean;
}

export interface Argument {
  text: string;
  /** Place among the arguments. */
  index: number;
}

export interface ScannedArguments {
  /** Why the arguments may do more than read. */
  refusal?: string;
  options: (Argument & { name: string })[];
  operands: Argument[];
}

/** Reads arguments as the program's own option parser does; an option outside the table is a refusal. */
export function scanArguments(command: string, args: readonly string[], table: OptionTable): ScannedArguments {
  const scanned: ScannedArguments = { options: [], operands: [] };
  const long = new Map((table.long ?? '').split(' ').map((entry) => [entry.replace(/[=?]$/, ''), entry.at(-1)]));
  let index = 0;

  const unknown = (option: string): ScannedArguments => ({
    ...scanned,
    refusal: `${command} ${option} is not on the list of options that only read`,
  });
  /** The value in the next argument; one that looks like an option may be read as one by another version. */
  const nextValue = (name: string): string | undefined => {
    index += 1;
    const value = args[index] ?? '';
    return /^-./.test(value) && !/^-\d+$/.test(value) && !table.dashValues?.includes(name) ? undefined : value;
  };

  for (; index < args.length; index += 1) {
    const arg = args[index] ?? '';
    const start = index;
    if (arg === '--' || (table.stopsAtOperand && !/^-./.test(arg))) {
      if (arg !== '--') index -= 1;
      for (index += 1; index < args.length; index += 1) scanned.operands.push({ text: args[index] ?? '', index });
      break;
    }
    if (!/^-./.test(arg)) {
      scanned.operands.push({ text: arg, index });
    } else if (arg.startsWith('--')) {
      const [name = '', attached] = splitOption(arg);
      const kind = long.get(name.slice(2));
      const refused = kind === undefined && findRefusedLong(table.refused, name);
      if (refused) return { ...scanned, refusal: refused };
      if (kind === undefined || (attached !== undefined && kind !== '=' && kind !== '?')) return unknown(name);
      const value = kind === '=' ? (attached ?? nextValue(name)) : (attached ?? '');
      if (value === undefined) return unknown(`${name} ${args[index]}`);
      scanned.options.push({ name, text: value, index: attached === undefined ? index : start });
    } else if (!(table.numbers && /^-\d+$/.test(arg))) {
      for (let at = 1; at < arg.length; at += 1) {
        const letter = arg.charAt(at);
        const name = `-${letter}`;
        const refused = table.refused?.[name];
        if (refused) return { ...scanned, refusal: refused };
        if (table.flags?.includes(letter)) {
          scanned.options.push({ name, text: '', index });
          continue;
        }
        const rest = arg.slice(at + 1);
        if (table.attached?.includes(letter)) {
          scanned.options.push({ name, text: rest, index });
        } else if (table.values?.includes(letter)) {
          const value = rest || nextValue(name);
          if (value === undefined) return unknown(`${name} ${args[index]}`);
          scanned.options.push({ name, text: value, index });
        } else {
          return unknown(name);
        }
        break;
      }
    }
  }
  return scanned;
}

function splitOption(arg: string): [string, string | undefined] {
  const equals = arg.indexOf('=');
  return equals < 0 ? [arg, undefined] : [arg.slice(0, equals), arg.slice(equals + 1)];
}

/** GNU programs and git accept any beginning of a long option that is not another one's. */
export function findRefusedLong(refused: Record<string, string> | undefined, arg: string): string | undefined {
  const [name] = splitOption(arg);
  if (!/^--./.test(name)) return undefined;
  return Object.entries(refused ?? {}).find(([option]) => option.startsWith(name))?.[1];
}
