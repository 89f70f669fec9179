/*
 * Checks configuration text for errors of form and turns the findings into a report. The extension
 * of the path chooses one of three checks, and `formatErrors` lists what the result holds.
 * `validateToml` carries an unfinished value from line to line with the help of `openValue`.
 * Nothing is kept between calls, so one validator can serve many files.
 */
import { normalizePath } from '../../utils/paths.ts';

type ConfigType = 'json' | 'toml' | 'yaml';

interface ContentValidationResult {
  valid: boolean;
  errors?: string[];
  warnings?: string[];
}

/** The application's own files, by the end of their path. */
const ORVIK_AGENT_CONFIG_PATTERNS = [
  'config.json',
  'preferences.json',
  'workspaces/*/sources/*/config.json',
  'workspaces/*/permissions.json',
  'permissions/*.json',
  'workspaces/*/theme.json',
  'workspaces/*/statuses/config.json',
  'workspaces/*/labels.json',
  'tool-icons/tool-icons.json',
].map((path) => new RegExp(`\\.orvik-agent/${path.replaceAll('.', '\\.').replaceAll('*', '[^/]+')}$`));

/** Checks the form of a configuration file's text, without a schema: JSON strictly, TOML and YAML by their lines. */
export class ConfigValidator {
  /**
   * The extension counts in either case. `settings.JSONC` is read as strict JSON, so comments and
   * a trailing comma are errors there.
   */
  getConfigType(path: string): ConfigType | undefined {
    const extension = /\.([a-z]+)$/i.exec(normalize(path))?.[1]?.toLowerCase();
    if (extension === 'json' || extension === 'jsonc') return 'json';
    if (extension === 'yaml' || extension === 'yml') return 'yaml';
    return extension === 'toml' ? 'toml' : undefined;
  }

  isOrvikAgentConfig(path: string): boolean {
    return ORVIK_AGENT_CONFIG_PATTERNS.some((pattern) => pattern.test(normalize(path)));
  }

  /** A text of unknown type is valid. */
  validateContent(path: string, content: string): ContentValidationResult {
    switch (this.getConfigType(path)) {
      case 'json':
        return this.validateJson(content);
      case 'toml':
        return this.validateToml(content);
      case 'yaml':
        return this.validateYaml(content);
      default:
        return { valid: true };
    }
  }

  validateJson(content: string): ContentValidationResult {
    try {
      JSON.parse(content);
      return { valid: true };
    } catch (error) {
      const message = (error instanceof Error && error.message) || 'Unknown JSON parse error';
      const position = /position (\d+)/i.exec(message)?.[1];
      // Newer runtimes name the line themselves.
      if (!position || /line \d+/.test(message)) return { valid: false, errors: [message] };
      const { line, column } = this.getLineColumn(content, Number(position));
      return { valid: false, errors: [`${message} (line ${line}, column ${column})`] };
    }
  }

  /** Everything that is wrong stands in `warnings`. */
  validateToml(content: string): ContentValidationResult {
    const warnings: string[] = [];
    let continued = '';
    for (const [index, rawLine] of content.split('\n').entries()) {
      const line = rawLine.trim();
      // Read before `continued` changes: the line that closes a value still belongs to it and must
      // not be tested as a key.
      const isContinuation = continued !== '';
      // After `y = """` the text stays open through `free text` until the closing quotes empty it.
      // A line without an equals sign starts no value, so a header such as `[[a]]` adds nothing
      // here.
      continued = openValue(continued + (isContinuation || line.includes('=') ? line : ''));
      if (isContinuation || line === '' || line.startsWith('#')) continue;
      if (line.startsWith('[')) {
        if (!/^\[+[^\]]+\]+(?:\s*#.*)?$/.test(line)) {
          warnings.push(`Line ${index + 1}: Possibly malformed section header: ${line}`);
        }
      } else if (!line.includes('=')) {
        warnings.push(`Line ${index + 1}: Missing '=' in key-value pair: ${line}`);
      }
    }
    return warnings.length > 0 ? { valid: false, warnings } : { valid: true };
  }

  /** Always valid; the warnings are advice. */
  validateYaml(content: string): ContentValidationResult {
    const warnings: string[] = [];
    const lines = content.split('\n');
    for (const [index, line] of lines.entries()) {
      const key = line.trim();
      if (key === '' || key.startsWith('#')) continue;
      if (line.startsWith('\t')) {
        warnings.push(`Line ${index + 1}: Uses tab indentation (YAML prefers spaces)`);
      }
      const next = lines[index + 1];
      // Only a next line that has text and starts in the first column counts: `server:` is
      // reported before `port: 1`, but not before an indented line, a blank one or the end.
      if (key.endsWith(':') && !line.includes(': ') && next?.trim() && !/^[ \t]/.test(next)) {
        warnings.push(`Line ${index + 1}: Mapping key '${key}' has no nested content`);
      }
    }
    return { valid: true, ...(warnings.length > 0 && { warnings }) };
  }

  /** Both are counted from 1. */
  getLineColumn(content: string, position: number): { line: number; column: number } {
    const lines = content.slice(0, position).split('\n');
    return { line: lines.length, column: (lines.at(-1)?.length ?? 0) + 1 };
  }

  /** Empty when there is nothing to say. */
  formatErrors({ errors = [], warnings = [] }: ContentValidationResult, path?: string): string {
    // Both lists are shown whatever `valid` says, so advice on a valid YAML text appears as well.
    if (errors.length === 0 && warnings.length === 0) return '';
    const section = (title: string, items: string[]) =>
      items.length > 0 ? [title, ...items.map((item) => `  - ${item}`)] : [];
    return [
      ...(path ? [`Validation issues in ${path}:`] : []),
      ...section('Errors:', errors),
      ...section('Warnings:', warnings),
    ].join('\n');
  }
}

/** The text of a value that goes on in the next line, or nothing: an open array or a string in triple quotes. */
function openValue(text: string): string {
  // Strings go first, triple-quoted ones before the rest, so that a bracket or `#` within them
  // does not count. The plain patterns demand at least one character; otherwise two of three
  // opening quotes would vanish and the value would no longer look open.
  const bare = text
    .replace(/"""(?:\\.|[^\\])*?"""|'''.*?'''/gs, '')
    .replace(/"(?:\\.|[^"\\])+"|'[^']+'/g, '')
    .replace(/#.*$/, '');
  // A triple quote left over, or more opening than closing brackets, means that the value goes on:
  // `x = [` has one against none.
  const isOpen = /"""|'''/.test(bare) || bare.split('[').length > bare.split(']').length;
  return isOpen ? `${text}\n` : '';
}

function normalize(path: string): string {
  // On Windows paths are compared in lower case.
  const normalized = normalizePath(path);
  return process.platform === 'win32' ? normalized.toLowerCase() : normalized;
}
