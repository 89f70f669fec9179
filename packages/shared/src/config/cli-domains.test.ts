/*
 * Checks sample commands against the generated patterns; one match is enough. `labels list` fails
 * because whitespace must follow a namespace directly.
 */
import { expect, test } from 'vitest';
import { getOrvikAgentReadOnlyBashPatterns } from './cli-domains.ts';

test.each([
  ['orvik-agent label list', true],
  ['orvik-agent theme', true],
  ['orvik-agent skill --help', true],
  ['orvik-agent --version', true],
  ['orvik-agent label create --name x', false],
  ['orvik-agent labels list', false],
])('%s only reads: %s', (command, reads) => {
  expect(getOrvikAgentReadOnlyBashPatterns().some(({ pattern }) => new RegExp(pattern).test(command))).toBe(reads);
});
