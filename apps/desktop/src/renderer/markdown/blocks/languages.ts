/** Names in use that the highlighter does not know. */
export const LANGUAGE_ALIASES: Readonly<Record<string, string>> = {
  js: 'javascript',
  ts: 'typescript',
  py: 'python',
  sh: 'bash',
  zsh: 'bash',
  yml: 'yaml',
  rb: 'ruby',
  rs: 'rust',
  kt: 'kotlin',
  'objective-c': 'objc',
  objc: 'objc',
};

const EXTENSIONS: Readonly<Record<string, string>> = {
  typescript: 'ts tsx',
  javascript: 'js jsx mjs cjs',
  python: 'py',
  json: 'json',
  markdown: 'md',
  css: 'css',
  scss: 'scss',
  less: 'less',
  html: 'html htm',
  xml: 'xml',
  yaml: 'yaml yml',
  bash: 'sh bash zsh fish',
  rust: 'rs',
  go: 'go',
  ruby: 'rb',
  php: 'php',
  java: 'java',
  kotlin: 'kt',
  swift: 'swift',
  c: 'c h',
  cpp: 'cpp hpp',
  csharp: 'cs',
  sql: 'sql',
  graphql: 'graphql gql',
  toml: 'toml',
  ini: 'ini',
  dockerfile: 'dockerfile',
  makefile: 'makefile',
};

const LANGUAGES = new Map(
  Object.entries(EXTENSIONS).flatMap(([language, names]) => names.split(' ').map((name) => [name, language])),
);

/** "text" for what is not known. A name without a dot counts as its own extension. */
export function languageFromExtension(path: string): string {
  const name = path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
  return LANGUAGES.get(name.slice(name.lastIndexOf('.') + 1).toLowerCase()) ?? 'text';
}
