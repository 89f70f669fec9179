/*
 * Pins down what `ConfigValidator` reports for small texts and which paths it counts as the
 * application's own. Broken JSON must come with its line and column, whether or not the runtime's
 * message has them.
 */
import { expect, test } from 'vitest';
import { ConfigValidator } from './config-validator.ts';

const validator = new ConfigValidator();

// The last column is matched against the formatted report; `/^$/` demands that nothing is
// reported.
test.each([
  ['settings.JSONC', '{"a": 1,}', false, /line 1,? column 9/],
  ['notes.txt', '{', true, /^$/],
  ['a.toml', '[server', false, /Line 1: Possibly malformed section header: \[server/],
  ['a.toml', 'x = 1\nname value', false, /Line 2: Missing '=' in key-value pair: name value/],
  ['a.toml', '[[a]]\nx = [\n  "]",\n  1, # [\n]\ny = """\nfree text\n"""\nz = "#"', true, /^$/],
  ['a.yml', 'server:\n  port: 1\nkey: value', true, /^$/],
  ['a.yaml', 'server:\nport: 1', true, /^Validation issues in a.yaml:\nWarnings:\n {2}- Line 1: Mapping key 'server:'/],
])('%s with %j is valid: %s', (path, content, valid, report) => {
  const result = validator.validateContent(path, content);
  expect(result.valid).toBe(valid);
  expect(validator.formatErrors(result, path)).toMatch(report);
});

// An asterisk in a pattern stands for one folder, which is why `workspaces/w/x/sources` fails.
test.each([
  ['/h/.orvik-agent/config.json', true],
  ['/h/.orvik-agent/workspaces/w/sources/s/config.json', true],
  ['/h/.orvik-agent/workspaces/w/x/sources/s/config.json', false],
  ['/h/.orvik-agent/Config.json', false],
  ['/h/config.json', false],
])("%s is one of the application's files: %s", (path, expected) => {
  expect(validator.isOrvikAgentConfig(path)).toBe(expected);
});
