import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { beforeEach, expect, test } from 'vitest';
import { getAppPermissionsDir, getDefaultPermissionsPath, installDefaultPermissions } from './permissions-config.ts';

const packagedText = readFileSync(
  new URL('../../../../apps/desktop/resources/permissions/default.json', import.meta.url),
  'utf8',
);
const packaged = JSON.parse(packagedText);
const path = getDefaultPermissionsPath();

beforeEach(() => mkdirSync(getAppPermissionsDir(), { recursive: true }));

test('installs the shipped rules and keeps a copy of a file that it replaces', () => {
  const broken = '{"allowedBashPatterns": ["^mine$"],}';
  writeFileSync(path, broken);
  installDefaultPermissions();
  expect(readFileSync(path, 'utf8')).toBe(packagedText);
  const copies = readdirSync(getAppPermissionsDir()).filter((name) => name.includes('.invalid-'));
  expect(copies.map((name) => readFileSync(`${getAppPermissionsDir()}/${name}`, 'utf8'))).toEqual([broken]);
});

test('adds new rules to an older file and changes nothing else in it', () => {
  const [firstPattern, ...morePatterns] = packaged.allowedBashPatterns;
  const [firstVerb, ...moreVerbs] = packaged.allowedMcpPatterns;
  const own = {
    note: 'mine',
    allowedWritePaths: ['~/out/**'],
    allowedBashPatterns: ['^mine$', firstPattern.pattern],
    allowedMcpPatterns: [{ pattern: firstVerb, since: 2025 }],
  };
  writeFileSync(path, JSON.stringify(own));
  installDefaultPermissions();
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({
    ...own,
    version: packaged.version,
    allowedBashPatterns: [...own.allowedBashPatterns, ...morePatterns],
    allowedMcpPatterns: [...own.allowedMcpPatterns, ...moreVerbs],
    blockedCommandHints: packaged.blockedCommandHints,
  });
});

test('leaves a file of the same or a later version alone', () => {
  const text = JSON.stringify({ version: packaged.version });
  writeFileSync(path, text);
  installDefaultPermissions();
  expect(readFileSync(path, 'utf8')).toBe(text);
});
