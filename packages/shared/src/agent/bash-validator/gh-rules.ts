import { type OptionTable, scanArguments } from './options.ts';

const GH_API_OPTIONS: OptionTable = {
  flags: 'i',
  values: 'FHXfpqt',
  long: `cache= field= header= hostname= input= jq= method= preview= raw-field= template= include paginate silent slurp
    verbose help`.replace(/\s+/g, ' '),
  dashValues: ['-q', '--jq'],
};

const OTHER_HOST = 'gh sends its token along to whatever host the command names; leave the host out';

/** Whether a command reads or changes: of `gh api`, the same words do both, by method, fields and headers. */
export function getDangerousGhReason(words: readonly string[]): string | undefined {
  if (words.some((word) => /^(?!https:\/\/github\.com\/)(?:[a-z][\w+.-]*:\/\/|[\w.-]+@[\w.-]+:)/i.test(word)))
    return OTHER_HOST;
  return words[1] === 'api' ? getDangerousApiReason(words.slice(2)) : getDangerousViewReason(words.slice(1));
}

function getDangerousViewReason(args: readonly string[]): string | undefined {
  const command = args.slice(0, 2).join(' ');
  for (const [index, arg] of args.entries()) {
    // Of runs, -w names a workflow.
    if (/^--web(?:=|$)/.test(arg) || (/^-[^-]*w/.test(arg) && command !== 'run list')) {
      return `gh ${command} ${arg} opens a browser`;
    }
    const [, attached] = /^(?:--repo=|--repo$|-[^-=]*?R=?)(.*)$/s.exec(arg) ?? [];
    const repository = attached === '' ? args[index + 1] : attached;
    if (repository !== undefined && !/^(?:https:\/\/github\.com\/)?[\w.-]+\/[\w.-]+$/.test(repository))
      return OTHER_HOST;
    if (command === 'repo view' && /^[\w.:-]+\/[^/]+\/[^/]+$/.test(arg)) return OTHER_HOST;
  }
  return undefined;
}

function getDangerousApiReason(args: readonly string[]): string | undefined {
  const { refusal, options, operands } = scanArguments('gh api', args, GH_API_OPTIONS);
  if (refusal) return refusal;
  const values = (...names: string[]) =>
    options
      .filter(({ name }) => names.includes(name))
      .map(({ name, text }) => (/^-\w$/.test(name) ? text.replace(/^=/, '') : text));

  if (values('--hostname').some((host) => host !== 'github.com')) return OTHER_HOST;
  if (values('-H', '--header').some((header) => /x-http-method|method-override/i.test(header))) {
    return 'gh api method-override header changes the request method';
  }
  const fields = values('-F', '--field', '-f', '--raw-field');
  const hasInput = values('--input').length > 0;
  if (operands[0]?.text === 'graphql') {
    if (hasInput) return 'gh api graphql --input sends a query that cannot be inspected';
    if (fields.some((field) => field.startsWith('query=@'))) {
      return 'gh api graphql reads the query from a file that cannot be inspected';
    }
    return fields.some((field) => /\bmutation\b/i.test(field))
      ? 'gh api graphql mutation changes remote state'
      : undefined;
  }
  const methods = values('-X', '--method').map((method) => method.toUpperCase());
  const changing = methods.find((method) => method !== 'GET' && method !== 'HEAD');
  if (changing !== undefined) return `gh api -X ${changing} changes remote state`;
  return methods.length === 0 && (fields.length > 0 || hasInput)
    ? 'gh api sends a POST request when -f/-F/--field/--raw-field/--input are used without --method GET'
    : undefined;
}
