/*
 * Drives both kinds of automatic label rules, patterns and questions to a model, from rule objects
 * to the matches or entries they give, along with the validators and the number parser. The model
 * is replaced by functions that answer or reject at will. Most tests are tables in which a row
 * holds the input and the expected result.
 */
import { expect, test, vi } from 'vitest';
import {
  evaluateAutoLabels,
  hasCaptureGroup,
  newAutoLabelEntries,
  normalizeNumber,
  validateAutoLabelRule,
  validateSemanticAutoLabelRule,
} from './auto.ts';
import { type AskSemanticRules, evaluateSemanticAutoLabels } from './auto-semantic.ts';
import type { AutoLabelRule, LabelNode, LabelValueType } from './types.ts';

function label(id: string, valueType: LabelValueType | undefined, ...autoRules: AutoLabelRule[]): LabelNode {
  return { id, name: id, valueType, autoRules };
}

/**
 * The dollar sign is required, so in "$45,000 or 1.5M" only the first amount is found.
 */
const amount = { pattern: '\\$([\\d,.]+[kKmMbB]?)' };

test.each<[string, LabelNode, string, string[]]>([
  ['a bare label is added once', label('t', undefined, { pattern: 'ABC-\\d+' }), 'ABC-1, abc-2 and ABC-3', ['t']],
  [
    'texts differ in more than case',
    label('t', 'string', { pattern: '([A-Z]+-\\d+)' }),
    'ABC-1 and abc-1 and ABC-2',
    ['t::ABC-1', 't::ABC-2'],
  ],
  ['amounts become numbers', label('n', 'number', amount), 'budget $45,000 or 1.5M', ['n::45000']],
  [
    'a value of another type gives the bare label',
    label('n', 'number', { pattern: 'cost (\\w+)' }),
    'cost unknown',
    ['n'],
  ],
  ['a value beats the bare label', label('n', 'number', { pattern: 'cost (\\w+)' }), 'cost unknown, cost 5', ['n::5']],
  ['code does not speak', label('t', undefined, { pattern: 'bug' }), 'a `bug` in\n```\nbug\n```\nno', []],
  [
    'templates',
    label('d', 'date', { pattern: '(\\d+)/(\\d+)/(\\d+)(x)?', valueTemplate: '$3-$1-$2$4' }),
    '01/30/2026',
    ['d::2026-01-30'],
  ],
  ['case counts where the flags say so', label('t', undefined, { pattern: 'BUG', flags: 'm' }), 'bug', []],
])('%s', (_name, node, message, entries) => {
  // Both steps run, because evaluation yields matches and only the second step turns them into the
  // strings that a session stores.
  expect(newAutoLabelEntries([], evaluateAutoLabels(message, [node]), [node])).toEqual(entries);
});

test('a session gets only what it lacks, and at most ten', () => {
  const nodes = Array.from({ length: 11 }, (_, index) => label(`l${index}`, undefined, { pattern: 'x' }));
  expect(evaluateAutoLabels('x', nodes).map((match) => match.labelId)).toEqual(
    nodes.slice(0, 10).map((node) => node.id),
  );
  // The session holds l0 with a value, and that is enough to keep the bare l0 from being added.
  expect(evaluateAutoLabels('x', nodes.slice(0, 2), ['l0::1']).map((match) => match.labelId)).toEqual(['l1']);
});

test('what is no rule does not stop the others', () => {
  // Only the last of these rules survives: a null flags field counts as absent, whereas the number
  // 5 as a template rules its rule out.
  const stored = '[null, "x", { "pattern": "x", "valueTemplate": 5 }, { "pattern": "x", "flags": null }]';
  const nodes: LabelNode[] = [
    label('l', undefined, ...JSON.parse(stored)),
    JSON.parse('{ "id": "m", "autoRules": {} }'),
  ];
  expect(evaluateAutoLabels('x', nodes).map((match) => match.labelId)).toEqual(['l']);
});

test('a hostile pattern costs its own label and little time', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const nodes = [
    label('slow', undefined, { pattern: '(\\w+\\s?)*$' }),
    label('broken', undefined, { pattern: '(' }),
    label('fine', undefined, { pattern: 'aaa' }),
  ];
  const started = performance.now();
  // Whether the slow pattern finds something before its time runs out is left open; what matters
  // is that the label after it still gets its turn.
  expect(evaluateAutoLabels(`${'a'.repeat(5000)}!!`, nodes).map((match) => match.labelId)).toContain('fine');
  expect(performance.now() - started).toBeLessThan(5000);
  expect(warn.mock.calls.map(([text]) => text)).toContain('[AutoLabel] Invalid regex for label "broken": (');
  warn.mockRestore();
});

// A scaled amount that is not whole gets two decimals, so 1.2345k gives 1234.50, while a plain
// 3.50 loses its zero. Text without a leading number comes back unchanged.
test.each([
  ['$45,000', '45000'],
  ['1.5M', '1500000'],
  ['50 k', '50000'],
  ['1.2345k', '1234.50'],
  ['1.005k', '1005'],
  ['3.50', '3.5'],
  ['12abc', '12'],
  ['many', 'many'],
])('number %s', (raw, value) => {
  expect(normalizeNumber(raw)).toBe(value);
});

// A parenthesis counts only if it opens a numbered or named group, not inside a character class,
// after a backslash, or as a lookbehind.
test.each([
  ['[(]x', false],
  ['\\(x', false],
  ['(?:x)', false],
  ['(?<=x)', false],
  ['(?<id>x)', true],
  ['a(b)', true],
])('capture group in %s', (pattern, result) => {
  expect(hasCaptureGroup(pattern)).toBe(result);
});

// The context decides which warning can come up: without one, a pattern lacking groups is
// reported, while a context with no valueType turns attention to an ignored template instead.
test.each<[Parameters<typeof validateAutoLabelRule>, boolean, string | undefined]>([
  [['(a+)+'], false, undefined],
  [['(\\d*){2}'], false, undefined],
  [['((a+))+'], true, undefined],
  [['('], false, undefined],
  [['(a)', ''], true, undefined],
  [['a'], true, 'Pattern has no capture groups'],
  [['a', 'i', { valueType: 'string', valueTemplate: 'fixed' }], true, undefined],
  [['a', 'i', { valueTemplate: '$1' }], true, 'valueTemplate is ignored'],
  [['a', 'i', {}], true, undefined],
])('validating %j', (rule, valid, warning) => {
  const result = validateAutoLabelRule(...rule);
  expect(result).toMatchObject({ valid, warnings: warning ? [expect.stringContaining(warning)] : [] });
});

// The two numbers are the errors and the warnings. The long question has 501 characters, one over
// the limit, and the empty context stands for a label without a valueType, which is why a string
// value earns a warning.
test.each([
  [{ semantic: 'Is it about money?', threshold: 0.7 }, 0, 0],
  [{ semantic: 'does it concern money' }, 0, 0],
  [{ semantic: 'money' }, 0, 1],
  [{ semantic: ' ' }, 1, 0],
  [{ semantic: `${'x'.repeat(500)}?` }, 1, 0],
  [{ semantic: 'Money?', threshold: 0.3 }, 0, 1],
  [{ semantic: 'Money?', threshold: 0 }, 1, 0],
  [{ semantic: 'Money?', threshold: 1.5 }, 1, 0],
  [{ semantic: 'Money?', value: 1 }, 1, 0],
  [{ semantic: 'Money?', value: 'x' }, 0, 1],
])('validating question %j', (rule, errors, warnings) => {
  const result = validateSemanticAutoLabelRule(rule, {});
  expect([result.errors.length, result.warnings.length]).toEqual([errors, warnings]);
});

/**
 * Its 36 characters are above the minimum length, so the model is asked.
 */
const MESSAGE = 'Please look at the invoice of March.';

test('semantic rules are asked in groups and judged by their thresholds', async () => {
  const nodes = Array.from({ length: 25 }, (_, index) =>
    label(`l${index}`, undefined, { semantic: `Is it ${index}?` }),
  );
  // The threshold equals the probability that the fake model gives to rule_0, which shows that the
  // bound is inclusive.
  nodes[0] = label('l0', 'string', { semantic: 'Is it 0?', threshold: 0.7, value: 'Bills' });
  const calls: string[][] = [];
  const decide: AskSemanticRules = async ({ questions }) => {
    calls.push(Object.keys(questions));
    // In the second group rule_0 is l20, which gets 0.7 against the default of 0.9 and fails; 0.89
    // fails everywhere else.
    const answers = Object.keys(questions).map((key) => [key, { type: 'noul', noul: key === 'rule_0' ? 0.7 : 0.89 }]);
    return { answers: Object.fromEntries(answers) };
  };
  const matches = await evaluateSemanticAutoLabels(MESSAGE, nodes, decide);
  expect(matches).toEqual([
    { labelId: 'l0', value: 'Bills', matchedText: 'Is it 0?', via: 'semantic', probability: 0.7 },
  ]);
  expect(calls.map((keys) => [keys[0], keys.length])).toEqual([
    ['rule_0', 20],
    ['rule_0', 5],
  ]);
});

test('the decision model is not asked without need, and may fail', async () => {
  const nodes = [label('l', undefined, { semantic: 'Is it?' })];
  const decide = vi.fn<AskSemanticRules>().mockRejectedValue(new Error('offline'));
  // This message has 19 characters, one short of the minimum.
  expect(await evaluateSemanticAutoLabels('Nineteen characters', nodes, decide)).toEqual([]);
  expect(await evaluateSemanticAutoLabels(MESSAGE, nodes, decide, { skipEntries: ['l'] })).toEqual([]);
  // This has to be checked before the next evaluation, which does reach the model and is rejected.
  expect(decide).not.toHaveBeenCalled();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(await evaluateSemanticAutoLabels(MESSAGE, nodes, decide)).toEqual([]);
  expect(warn).toHaveBeenCalledWith('[AutoLabel] Semantic rule evaluation failed:', 'offline');
  warn.mockRestore();
});
