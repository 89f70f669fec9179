/*
 * Covers tilde expansion and the recognition of configuration files, with the home folder set to
 * /h so that the expected expansions are fixed.
 */
import { expect, test } from 'vitest';
import { PathProcessor } from './path-processor.ts';

const paths = new PathProcessor({ homeDir: '/h' });

test('only a leading tilde stands for the home folder', () => {
  expect(['~', '~/a/b', '~user/x', '$HOME/x'].map((path) => paths.expandTilde(path))).toEqual([
    '/h',
    '/h/a/b',
    '~user/x',
    '$HOME/x',
  ]);
});

// The two answers are independent: .envrc has the type 'env' without counting as a configuration
// file.
test.each([
  ['~/.orvik-agent/workspaces/w/statuses.json', true, 'json'],
  ['/repo/.env.local', true, 'env'],
  ['/repo/mypackage.json', true, 'json'],
  ['/repo/.envrc', false, 'env'],
  ['/repo/.env.json', true, 'json'],
  ['/repo/README.MD', false, 'md'],
  ['/repo/Makefile', false, undefined],
])('%s is a configuration file: %s, of type %s', (path, isConfig, type) => {
  expect([paths.isConfigFile(path), paths.getConfigType(path)]).toEqual([isConfig, type]);
});
