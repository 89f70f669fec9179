import { join } from 'node:path';
import { APP_ROOT } from '@orvik/shared/config/paths';
import { expect, test } from 'vitest';
import { dropInheritedAppEnv } from './headless-platform.ts';

test('forgets the programs of another installation, from whose terminal the server was started', () => {
  const env = {
    ORVIK_APP_ROOT: '/opt/orvik',
    ORVIK_SCRIPTS: '/opt/orvik/resources/scripts',
    ORVIK_CONFIG_DIR: '/opt/orvik/data',
    ORVIK_DEBUG: 'true',
    ORVIK_UV: '/usr/bin/uv',
    PATH: '/opt/orvik/bin',
  };
  expect(dropInheritedAppEnv(env)).toEqual({
    foreignRoot: '/opt/orvik',
    dropped: ['ORVIK_APP_ROOT', 'ORVIK_SCRIPTS'],
  });
  expect(env).toEqual({
    ORVIK_APP_ROOT: APP_ROOT,
    ORVIK_CONFIG_DIR: '/opt/orvik/data',
    ORVIK_DEBUG: 'true',
    ORVIK_UV: '/usr/bin/uv',
    PATH: '/opt/orvik/bin',
  });
});

test('keeps what belongs to its own checkout', () => {
  const env = { ORVIK_APP_ROOT: APP_ROOT, ORVIK_SCRIPTS: join(APP_ROOT, 'scripts') };
  expect(dropInheritedAppEnv(env)).toEqual({ dropped: [] });
  expect(env).toEqual({ ORVIK_APP_ROOT: APP_ROOT, ORVIK_SCRIPTS: join(APP_ROOT, 'scripts') });
});
