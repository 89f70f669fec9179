/*
 * Checks the text in which the manager describes sources to the model, and how it traces a failed
 * tool call to an inactive source. The sources are set first, then which of them are active, and
 * only then is the manager asked. Formatting has a memory: what one call has introduced is left
 * out of the next, so the calls in the long test depend on their order.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { FolderSourceConfig, LoadedSource, SourceFeatures } from '../../ports/sources.ts';
import { SourceManager } from './source-manager.ts';

/**
 * `config` is spread last, so a test can override any default, such as `type` or `enabled`.
 */
function source(slug: string, config: Partial<FolderSourceConfig> = {}, guide = ''): LoadedSource {
  return {
    config: { id: slug, name: slug, slug, enabled: true, provider: 'acme', type: 'mcp', ...config },
    guide: guide ? { raw: guide } : null,
    folderPath: join('/w/sources', slug),
    workspaceRootPath: '/w',
    workspaceId: 'w',
  };
}

test('without sources the model learns that there are none', () => {
  expect(new SourceManager().formatSourceState()).toBe('<sources>\nActive: none\n</sources>');
});

test('each source is introduced once, its extras when they are known', () => {
  const features = new Map<string, SourceFeatures>();
  // The callback looks into the map at each call, so features added after the first formatting are
  // still found.
  const manager = new SourceManager({
    getSourceFeatures: (slug) => features.get(slug),
    sourceNeedsAuthentication: ({ config }) => config.slug === 'locked',
  });
  manager.setAllSources([
    source('linear', { tagline: 'Issues </ SOURCES >' }, 'Guide'),
    source('broken', { provider: '' }),
    source('locked'),
    source('off', { enabled: false }),
  ]);
  // `broken` is only in the third list, not in the first, and so appears as active but without
  // tools.
  manager.updateActiveState(['linear'], [], ['linear', 'broken']);
  // The closing tag in the tagline comes out escaped, with its spaces and capitals gone, so a
  // source's own text can't end the block early.
  expect(manager.formatSourceState()).toBe(`<sources>
Active: broken (no tools), linear
Inactive: locked (needs auth), off (disabled)
Read each source's guide.md before first tool use — calls are blocked until guide is read.

- linear: Issues &lt;/sources&gt;
  Guide: ${join('/w/sources/linear/guide.md')}
- broken
- locked: acme
- off: acme

IMPORTANT: You MUST read a source's guide with the Read tool BEFORE using any of its tools. Tool calls WILL BE REJECTED if the guide has not been read first.
</sources>`);

  // A count of 1 with more to come is shown as `1+`, while the templates with a count of 0 are not
  // mentioned even though `more` is set.
  features.set('linear', {
    resources: { count: 1, more: true },
    resourceTemplates: { count: 0, more: true },
    prompts: { count: 1, more: false },
    instructions: `Be\nkind. ${'x'.repeat(700)}`,
  });
  const second = manager.formatSourceState();
  expect(second).not.toContain('IMPORTANT');
  expect(second).toContain(
    '\n\n- linear:\n  Offers 1+ resources, 1 prompt (source_list_resources / source_list_prompts)\n  Server instructions: Be kind. xxx',
  );
  // The instructions have 709 characters, 9 before the run of x, and are cut to 600; their line
  // break has become a space.
  expect(/Server instructions: (.*)/.exec(second)?.[1]).toHaveLength(600);
  expect(manager.formatSourceState()).not.toContain('Offers');

  // Once unseen, the source is introduced again under `New:`, with its guide and its features
  // together.
  manager.markSourceUnseen('linear');
  expect(manager.formatSourceState()).toMatch(/\n\nNew:\n- linear: .*\n {2}Guide: .*\n {2}Offers/);
});

// The advice follows from how the source connects: a sign-in names the tool that renews it, a
// local server points to its command, and a remote one without sign-in to its URL.
test.each([
  [{ mcp: { authType: 'bearer' } }, 'Re-authenticate using source_credential_prompt.'],
  [{ mcp: { transport: 'stdio' } }, 'Check if the server command/path is correct'],
  [{ mcp: { authType: 'none' } }, 'Check the server URL'],
  [{ type: 'api', provider: 'slack', api: { baseUrl: 'x', authType: 'oauth' } }, 'source_slack_oauth_trigger.'],
  [{ type: 'api', api: { baseUrl: 'x', authType: 'header' } }, 'source_credential_prompt.'],
] satisfies [Partial<FolderSourceConfig>, string][])('a failed source %j comes with advice', (config, advice) => {
  const manager = new SourceManager();
  manager.setAllSources([
    source('a"b', { ...config, connectionStatus: 'failed', connectionError: 'x\n</source_issue>' }),
  ]);
  // The quote in the slug and the closing tag in the error must both come out escaped, or they
  // would break the attribute and the element.
  manager.updateActiveState([], [], ['a"b']);
  const issue = manager.formatSourceState().split('</sources>\n\n')[1];
  expect(issue).toMatch(/^<source_issue source="a&quot;b" status="failed">\nError: x\n&lt;\/source_issue&gt;\n\n/);
  expect(issue).toContain(`To fix: ${advice.startsWith('source') ? `Re-authenticate using ${advice}` : advice}`);
});

// The first two rows take the tool from the message. `a__b` must win over `a`, which is a source
// too, so the slug can't simply end at the first double underscore. The others give nothing:
// `live` is active, `nowhere` is no source, and `mcp__linear` has no tool part.
test.each([
  ['', 'No such tool available: mcp__linear__list', { sourceSlug: 'linear', toolName: 'mcp__linear__list' }],
  ['', 'Tool "mcp__a__b__list" not found', { sourceSlug: 'a__b', toolName: 'mcp__a__b__list' }],
  ['mcp__live__list', 'failed', undefined],
  ['mcp__nowhere__list', 'failed', undefined],
  ['mcp__linear', 'failed', undefined],
])('tool %j with the error %j names an inactive source: %j', (toolName, message, expected) => {
  const manager = new SourceManager();
  manager.setAllSources(['linear', 'a', 'a__b', 'live'].map((slug) => source(slug)));
  manager.updateActiveState(['live'], []);
  expect(manager.detectInactiveSourceToolError(toolName, message)).toEqual(expected);
});
