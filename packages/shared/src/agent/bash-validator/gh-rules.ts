import { type OptionTable, scanArguments } from './options.ts';

const GH_API_OPTIONS: OptionTable = {
  flags: 'i',
  values: 'FHXfpqt',
  long: `cache= field= header= hostname= input= jq= method= preview= raw-field= template= include paginate silent slurp
    verbose help`.replace(/\s+/g, ' '),
  dashValues: ['-q', '--jq'],
};

/** Only `gh api` needs a look at its arguments: the same words read or change, by method, fields and headers. */
export function getDangerousGhReason(words: readonly string[]): string | undefined {
  if (words[1] !== 'api') return undefined;
  const { refusal, options, operands } = scanArguments('gh api', words.slice(2), GH_API_OPTIONS);
  if (refusal) return refusal;
  const values = (...names: string[]) =>
    options
      .filter(({ name }) => names.includes(name))
      .map(({ name, text }) => (/^-\w$/.test(name) ? text.replace(/^=/, '') : text));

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
