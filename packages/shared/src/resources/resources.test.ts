import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { validateSourceConfig } from '../config/validators/sources.ts';
import { exportResources } from './export.ts';
import { importResources, type ResourceImportFunctions } from './import.ts';
import type { AutomationsRecord, ResourceBundle } from './types.ts';
import { validateResourceBundle } from './validate.ts';

/** A folder that can be moved away but not replaced. */
const blocked = vi.hoisted(() => ({ target: '' }));
vi.mock('node:fs', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs')>();
  const renameSync: typeof fs.renameSync = (from, to) => {
    if (to === blocked.target) {
      blocked.target = '';
      throw new Error('EBUSY');
    }
    fs.renameSync(from, to);
  };
  return { ...fs, renameSync };
});

const EVENTS = ['LabelAdd', 'SchedulerTick'];
const cleared = vi.fn<ResourceImportFunctions['clearSourceCredentials']>(async () => {});

const functions: ResourceImportFunctions = {
  loadSourceConfig: (root, slug) => JSON.parse(readFileSync(join(root, 'sources', slug, 'config.json'), 'utf8')),
  validateSourceConfig,
  isValidSkillSlug: (slug) => /^[a-z0-9_-]+$/.test(slug),
  isAutomationEvent: (name) => EVENTS.includes(name),
  validateAutomationsConfig: (value) => {
    const valid = isAutomations(value);
    return { valid, errors: valid ? [] : ['no automations'], config: valid ? value : null };
  },
  clearSourceCredentials: cleared,
};

function isAutomations(value: unknown): value is AutomationsRecord {
  return typeof value === 'object' && value !== null && 'automations' in value && typeof value.automations === 'object';
}

function workspace(files: Record<string, unknown> = {}) {
  const root = mkdtempSync(join(homedir(), 'resources-'));
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), typeof content === 'string' ? content : JSON.stringify(content));
  }
  return { root, read: (path: string) => readFileSync(join(root, path), 'utf8') };
}

const file = (relativePath: string, text = 'x') => ({
  relativePath,
  contentBase64: Buffer.from(text).toString('base64'),
  size: Buffer.byteLength(text),
});

const api = { baseUrl: 'https://api.example.test', authType: 'none' };
const source = (slug: string) => ({ id: slug, name: slug, slug, enabled: true, provider: 'x', type: 'api', api });

const bundleOf = (resources: object) => ({ version: 1, exportedAt: 1, resources });

beforeEach(() => cleared.mockClear());

test('no secret leaves the workspace, and each loss is told', () => {
  const SECRET = 'marker-secret';
  const webhook = {
    type: 'webhook',
    auth: { type: 'bearer', token: SECRET },
    headers: {
      Authorization: SECRET,
      'X-Api-Key': SECRET,
      'X-ApiKeyValue': SECRET,
      'X-Auth-Token': SECRET,
      'Subscription-Key': SECRET,
      'X-Password': SECRET,
      Cookie: SECRET,
      'Api-Key': '$ORVIK_KEY',
      'X-Author': 'me',
    },
  };
  const { root } = workspace({
    'config.json': { name: 'Home' },
    'sources/a/config.json': {
      ...source('a'),
      isAuthenticated: true,
      connectionStatus: 'connected',
      connectionError: 'x',
      api: {
        ...api,
        authType: 'oauth',
        googleOAuthClientSecret: SECRET,
        oauth: { clientId: 'id', clientSecret: SECRET },
        defaultHeaders: { A: SECRET },
        testEndpoint: { method: 'GET', path: '/', headers: { A: SECRET } },
      },
      mcp: { env: { A: SECRET }, headers: { A: SECRET } },
    },
    'sources/a/guide.md': 'Guide',
    'sources/.tmp-1/config.json': {},
    'automations.json': { version: 2, automations: { LabelAdd: [{ id: 'm1', name: 'Hook', actions: [webhook] }] } },
  });
  const { bundle, warnings } = exportResources(root, { sources: 'all', automations: true }, functions);
  expect(JSON.stringify(bundle)).not.toContain(SECRET);
  expect(warnings).toHaveLength(6 + 8);
  expect(bundle.sourceWorkspace).toBe('Home');
  expect(bundle.resources.sources).toHaveLength(1);
  expect(bundle.resources.sources?.[0]).toMatchObject({
    config: { isAuthenticated: false, connectionStatus: 'needs_auth', api: { oauth: { clientId: 'id' } } },
    files: [{ relativePath: 'guide.md' }],
  });
  expect(bundle.resources.sources?.[0]?.config).not.toHaveProperty('connectionError');
  expect(bundle.resources.automations?.[0]?.matcher.actions).toEqual([
    { type: 'webhook', headers: { 'Api-Key': '$ORVIK_KEY', 'X-Author': 'me' } },
  ]);
  expect(bundle.resources).not.toHaveProperty('skills');
});

test('a choice of resources may name what is missing, but nothing unsafe', () => {
  const actions = [{ type: 'prompt' }];
  const { root } = workspace({
    'sources/a/config.json': source('a'),
    'skills/one/SKILL.md': '# One',
    'skills/two/notes.md': '',
    'skills/Not a slug/SKILL.md': '',
    'automations.json': {
      automations: {
        LabelAdd: [
          { id: 'm1', name: 'Same', actions },
          { name: 'Same', actions },
        ],
      },
    },
  });
  const { bundle, warnings } = exportResources(
    root,
    { sources: ['gone'], skills: 'all', automations: ['m1', 'Same', 'none'] },
    functions,
  );
  expect(bundle.resources.skills?.map((skill) => skill.slug)).toEqual(['one']);
  expect(bundle.resources.automations?.map((entry) => entry.id)).toEqual([
    'm1',
    expect.stringMatching(/^[0-9a-f]{6}$/),
  ]);
  expect(warnings.sort()).toEqual([
    "Automation name 'Same' matched 2 automations",
    "Automation selector 'none' did not match any automation",
    'Invalid skill slug: "Not a slug", skipping',
    "Skill 'two' missing SKILL.md, skipping",
    "Source 'gone' not found, skipping",
  ]);
  expect(() => exportResources(root, { sources: ['../a'] }, functions)).toThrow('slug');
});

test.each<[unknown, string[]]>([
  [null, ['Bundle is not an object']],
  [{ version: 2 }, ['Unsupported bundle version: 2', 'Missing or invalid exportedAt', 'Missing or invalid resources']],
  [
    bundleOf({
      sources: [
        null,
        {},
        { slug: '..' },
        { slug: 'a', config: { slug: 'b' }, files: [file('x'), file('x'), file('a/../b')] },
        { slug: 'a', files: 1 },
      ],
      skills: [
        { slug: 'A', files: [] },
        { slug: 's', files: [file('sub/SKILL.md')] },
      ],
      automations: [
        { id: 'm', event: 'Nothing', matcher: { actions: [] } },
        { id: 'm', matcher: 1 },
      ],
    }),
    [
      'sources[0]: not an object',
      'sources[1]: missing or invalid slug',
      "sources[2]: unsafe source slug '..'",
      "sources[3]: config.slug 'b' does not match entry slug 'a'",
      "sources[3].files[1]: duplicate path 'x'",
      'sources[3].files[2]: Path traversal detected: a/../b',
      "sources[4]: duplicate slug 'a'",
      'sources[4]: missing or invalid config',
      'sources[4]: files must be an array',
      "skills[0]: unsafe skill slug 'A'",
      'skills[1]: missing SKILL.md',
      "automations[0]: unknown event type 'Nothing'",
      'automations[0]: matcher must have at least one action',
      "automations[1]: duplicate id 'm'",
      'automations[1]: missing or invalid event',
      'automations[1]: missing or invalid matcher',
    ],
  ],
  [bundleOf({ sources: {} }), ['resources.sources must be an array']],
  [{ ...bundleOf({}), extra: 1n }, ['Bundle is not serializable']],
])('bundle %# is refused with every reason', async (bundle, errors) => {
  expect(validateResourceBundle(bundle, functions)).toEqual({ valid: false, errors });
  const failed = [{ id: '*', error: `Invalid bundle: ${errors.join('; ')}` }];
  const result = await importResources(workspace().root, bundle, 'skip', functions);
  expect(Object.values(result).map((bucket) => bucket.failed)).toEqual([failed, failed, failed]);
});

test('sources and skills are added, kept or replaced whole', async () => {
  const { root, read } = workspace({ 'sources/a/config.json': 'old', 'sources/a/old.md': 'old' });
  const bundle = bundleOf({
    sources: [
      { slug: 'a', config: source('a'), files: [file('config.json', 'smuggled'), file('docs/new.md', 'new')] },
      { slug: 'b', config: source('b'), files: [] },
      { slug: 'c', config: { ...source('c'), type: 'nonsense' }, files: [] },
    ],
    skills: [{ slug: 's', files: [file('SKILL.md', '# S')] }],
  });
  const skipped = await importResources(root, bundle, 'skip', functions);
  expect(skipped.sources).toMatchObject({ imported: ['b'], skipped: ['a'], failed: [{ id: 'c' }] });
  expect(skipped.sources.failed[0]?.error).toContain('Invalid source config: ');
  expect([skipped.skills.imported, read('skills/s/SKILL.md'), read('sources/a/old.md')]).toEqual([['s'], '# S', 'old']);
  expect(cleared).not.toHaveBeenCalled();

  blocked.target = join(root, 'sources/a');
  const failed = await importResources(root, bundle, 'overwrite', functions);
  expect(failed.sources).toMatchObject({ imported: ['b'], failed: [{ id: 'a', error: 'EBUSY' }, { id: 'c' }] });
  expect(readdirSync(join(root, 'sources/a')).sort()).toEqual(['config.json', 'old.md']);
  expect(cleared.mock.calls).toEqual([[basename(root), 'b']]);

  await importResources(root, bundle, 'overwrite', functions);
  expect(cleared).toHaveBeenCalledWith(basename(root), 'a');
  expect(JSON.parse(read('sources/a/config.json'))).toEqual(source('a'));
  expect([read('sources/a/docs/new.md'), existsSync(join(root, 'sources/a/old.md'))]).toEqual(['new', false]);
  expect(readdirSync(join(root, 'sources')).sort()).toEqual(['a', 'b']);
});

const actions = [{ type: 'prompt' }];
const automations = [
  { id: 'm1', name: 'One', event: 'SchedulerTick', matcher: { id: 'm1', name: 'One', actions } },
  { id: 'm2', event: 'LabelAdd', matcher: { id: 'm2', actions } },
];

test('automations are merged by id', async () => {
  const existing = {
    version: 2,
    automations: { LabelAdd: [{ id: 'm1', actions }], SchedulerTick: [{ id: 'm0', actions }] },
  };
  const { root, read } = workspace({
    'automations.json': existing,
    'automations-history.jsonl': '{"id":"m1","ok":true}\n{"id":"m0","ok":true}\nbroken\n',
    'automations-retry-queue.jsonl': '{"id":"r","matcherId":"m1"}\n',
  });
  const ids = () => {
    const record: AutomationsRecord = JSON.parse(read('automations.json'));
    return Object.entries(record.automations).map(([event, matchers]) => [
      event,
      ...matchers.map((matcher) => matcher.id),
    ]);
  };
  const skipped = await importResources(root, bundleOf({ automations }), 'skip', functions);
  expect(skipped.automations).toMatchObject({ imported: ['m2'], skipped: ['One'], warnings: [] });
  expect(ids()).toEqual([
    ['LabelAdd', 'm1', 'm2'],
    ['SchedulerTick', 'm0'],
  ]);

  const replaced = await importResources(
    root,
    bundleOf({ automations: automations.slice(0, 1) }),
    'overwrite',
    functions,
  );
  expect(replaced.automations.warnings).toEqual(['Cleared history/retry entries for 1 overwritten automation(s)']);
  expect(ids()).toEqual([
    ['LabelAdd', 'm2'],
    ['SchedulerTick', 'm0', 'm1'],
  ]);
  expect(read('automations-history.jsonl')).toBe('{"id":"m0","ok":true}\nbroken\n');
  expect(read('automations-retry-queue.jsonl')).toBe('');
});

test.each([['{"cut'], ['{"other": 1}']])(
  'an unusable automations.json (%s) is replaced only on demand',
  async (text) => {
    const { root, read } = workspace({ 'automations.json': text });
    const refused = await importResources(root, bundleOf({ automations }), 'skip', functions);
    expect(refused.automations.failed.map((failure) => failure.id)).toEqual(['One', 'm2']);
    expect(read('automations.json')).toBe(text);
    const replaced = await importResources(root, bundleOf({ automations }), 'overwrite', functions);
    expect(replaced.automations).toMatchObject({ imported: ['One', 'm2'], failed: [] });
    expect(replaced.automations.warnings[0]).toContain('starting fresh in overwrite mode');
  },
);

test('what is exported can be imported', async () => {
  const { root } = workspace({ 'sources/a/config.json': source('a'), 'skills/s/SKILL.md': '# S' });
  const { bundle } = exportResources(root, { sources: 'all', skills: 'all' }, functions);
  const received: ResourceBundle = JSON.parse(JSON.stringify(bundle));
  const result = await importResources(workspace().root, received, 'skip', functions);
  expect([result.sources.imported, result.skills.imported]).toEqual([['a'], ['s']]);
});
