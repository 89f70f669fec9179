/*
 * Checks how the configuration directory is chosen and how the isolated mode keeps paths inside
 * one root, using real directories and links. Each test gets a fresh base that holds the root,
 * dev, and beside it outside. Joins read process.env themselves, so their tests stub it; the
 * environment check is handed a complete record with a few changes.
 */
import { mkdirSync, mkdtempSync, realpathSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import {
  assertQuenlowManagedPath,
  joinQuenlowManagedPath,
  REQUIRED_ISOLATED_PATH_ENV_KEYS,
  REQUIRED_PRODUCTION_PATH_ENV_KEYS,
  resolveConfigDir,
  scrubQuenlowProductionEnvironment,
  validateQuenlowIsolationEnvironment,
} from './paths.ts';

let base: string;
let root: string;

beforeEach(() => {
  // Canonical from the start, so the only links in play are those a test creates, even if the
  // system's temporary directory lies behind one.
  base = realpathSync(mkdtempSync(join(tmpdir(), 'paths-')));
  root = join(base, 'dev');
  mkdirSync(join(root, 'home'), { recursive: true });
  mkdirSync(join(base, 'outside'));
});

afterEach(() => vi.unstubAllEnvs());

test.each([
  [{ ORVIK_CONFIG_DIR: ' /data ' }, '/data'],
  [{ ORVIK_CONFIG_DIR: 'relative' }, 'relative'],
  [{ ORVIK_CONFIG_DIR: '  ' }, '/home/al/.orvik-agent'],
  [{}, '/home/al/.orvik-agent'],
])('the configuration directory of %j is %s', (env, expected) => {
  expect(resolveConfigDir(env, '/home/al')).toBe(expected);
});

test('outside the isolated mode a managed join is a plain join', () => {
  expect(joinQuenlowManagedPath('/a/b', '..', 'c')).toBe('/a/c');
  expect(joinQuenlowManagedPath('relative', 'c')).toBe('relative/c');
});

test('the real locations leave the environment whatever their case', () => {
  const env = { QUENLOW_PRODUCTION_HOME: '/a', Quenlow_Production_X: '/b', HOME: '/c' };
  scrubQuenlowProductionEnvironment(env);
  expect(env).toEqual({ HOME: '/c' });
});

describe('in the isolated mode', () => {
  beforeEach(() => {
    vi.stubEnv('QUENLOW_SAFE_DEV', '1');
    vi.stubEnv('QUENLOW_DEV_ROOT', root);
  });

  test('joins stay inside the parent and the root, links followed', () => {
    symlinkSync(join(base, 'outside'), join(root, 'leak'));
    symlinkSync(join(base, 'missing'), join(root, 'dangling'));
    const parent = join(root, 'home');
    // Neither new nor file exists, so the walk climbs to home, resolves that and appends new/file
    // again.
    expect(joinQuenlowManagedPath(parent, 'new', 'file')).toBe(join(parent, 'new/file'));
    // This lands on root/other, which the root check accepts; only the comparison with the parent
    // refuses it.
    expect(() => joinQuenlowManagedPath(parent, '../other')).toThrow('outside its parent');
    expect(() => joinQuenlowManagedPath(root, 'leak', 'file')).toThrow('outside QUENLOW_DEV_ROOT');
    expect(() => joinQuenlowManagedPath(root, 'dangling')).toThrow('missing target');
    expect(() => assertQuenlowManagedPath('home')).toThrow('must be absolute');
  });

  test('a root reached through a link holds paths in both of its forms', () => {
    // The link leads back to base, so outside/linked/dev and root are one directory under two
    // names.
    symlinkSync(base, join(base, 'outside', 'linked'));
    vi.stubEnv('QUENLOW_DEV_ROOT', join(base, 'outside/linked/dev'));
    symlinkSync(join(base, 'outside'), join(root, 'leak'));
    for (const form of [root, join(base, 'outside/linked/dev')]) {
      expect(() => assertQuenlowManagedPath(join(form, 'home/new'))).not.toThrow();
      expect(() => assertQuenlowManagedPath(join(form, 'leak/new'))).toThrow('outside QUENLOW_DEV_ROOT');
    }
  });
});

describe('the check of an isolated environment', () => {
  // A function, because base and root get their values in a hook that runs after the table below
  // is built. Later entries replace generated ones: USERPROFILE must equal HOME, and the
  // production home may contain the root.
  const validEnvironment = (): Record<string, string | undefined> => ({
    ...Object.fromEntries(REQUIRED_ISOLATED_PATH_ENV_KEYS.map((key) => [key, join(root, key.toLowerCase())])),
    ...Object.fromEntries(REQUIRED_PRODUCTION_PATH_ENV_KEYS.map((key) => [key, join(base, 'outside', key)])),
    QUENLOW_SAFE_DEV: '1',
    QUENLOW_DEV_ROOT: root,
    QUENLOW_PRODUCTION_HOME: base,
    HOME: join(root, 'home'),
    USERPROFILE: join(root, 'home'),
    ORVIK_DISABLE_LEGACY_MIGRATION: '1',
    ORVIK_RPC_HOST: '127.0.0.1',
    ORVIK_RPC_PORT: '0',
    AWS_EC2_METADATA_DISABLED: 'true',
  });

  // A blank GITHUB_TOKEN counts as unset, but a blank ORVIK_HEADLESS is not trimmed and counts as
  // set. A relative HOME gives one problem, since it then drops out of the comparison with
  // USERPROFILE.
  test.each<[Record<string, string | undefined>, string[]]>([
    [{}, []],
    [{ GITHUB_TOKEN: '  ', QUENLOW_DEEPLINK_SCHEME: 'orvikagents-dev' }, []],
    [
      { TEMP: undefined, GITHUB_TOKEN: 'x' },
      ['TEMP is required', 'GITHUB_TOKEN must be unset in Quenlow safe-dev mode'],
    ],
    [{ ORVIK_HEADLESS: ' ' }, ['ORVIK_SERVER_URL, ORVIK_SERVER_TOKEN, and ORVIK_HEADLESS must be unset']],
    [{ TMP: '/' }, ['TMP must be inside QUENLOW_DEV_ROOT', expect.stringContaining('TMP overlaps production path')]],
    [{ HOME: 'relative' }, ['HOME must be an absolute path']],
    [
      { QUENLOW_DEEPLINK_SCHEME: 'OrvikAgents2' },
      ['QUENLOW_DEEPLINK_SCHEME must not use the production orvikagents scheme'],
    ],
  ])('%j breaks %j', (change, expected) => {
    let problems: string[] = [];
    try {
      validateQuenlowIsolationEnvironment({ ...validEnvironment(), ...change });
    } catch (error) {
      problems = String(error).split('\n- ').slice(1);
    }
    // With nothing expected the end becomes undefined and the whole list is compared; slice(0, 0)
    // would hide every problem.
    expect(problems.slice(0, expected.length || undefined)).toEqual(expected);
    // A TMP of / overlaps all nine production paths besides the home, ten problems in total, so
    // its count is not compared.
    if (!change.TMP) expect(problems).toHaveLength(expected.length);
  });

  test('refuses a root that is itself a link, not one below a link', () => {
    symlinkSync(root, join(base, 'link'));
    const env = { ...validEnvironment(), QUENLOW_DEV_ROOT: join(base, 'link') };
    expect(() => validateQuenlowIsolationEnvironment(env)).toThrow('must not be a symlink');
  });
});
