/*
 * Finds labels for a user's message by regular expressions and holds the rule checks, value
 * normalization and entry building that the semantic rules use as well. Rules are gathered from
 * the label tree, run over the message without its code, and their matches become normalized
 * values, deduplicated by the entry they would add. The validators serve those who write rules:
 * they report problems as errors and warnings, while evaluation does not call them and skips or
 * warns about what it cannot use.
 */
import { messageOf } from '../utils/errors.ts';
import { isRecord } from '../utils/records.ts';
import { searchWithTimeLimit } from './limited-regex.ts';
import type { AutoLabelRule, LabelNode, LabelValueType, RegexAutoLabelRule, SemanticAutoLabelRule } from './types.ts';
import { foldsValueCase, formatLabelEntry, LabelEntrySet, validateLabelValue } from './values.ts';

/** A rule that applies to a message. */
export interface AutoLabelMatch {
  labelId: string;
  /** Empty for the bare label. */
  value: string;
  /** What the pattern found, or the question of a semantic rule. */
  matchedText: string;
  via: 'regex' | 'semantic';
  /** Of "yes", for semantic rules. */
  probability?: number;
}

export interface RuleValidation {
  valid: boolean;
  errors: string[];
  warnings: string[];
}

/** For one message and one kind of rule. */
export const MAX_MATCHES_PER_MESSAGE = 10;

const MAX_QUESTION_CHARS = 500;
const PLAIN_LABEL_VALUE_IGNORED =
  'this label has no valueType, so the rule only applies the plain label. Give the label a valueType to store values.';

/**
 * Finds a group with + or * inside that is itself repeated, as in (a+)+ or (\d*){2}.
 */
const NESTED_QUANTIFIER = /\([^)]*[+*][^)]*\)[+*{]/;
/**
 * Either a question mark at the end or an opening verb is enough, so "does it concern money"
 * passes without the mark.
 */
const YES_NO_QUESTION = /\?\s*$|^\s*(?:is|are|does|do|did|has|have|was|were|should|can|could|will|would)\b/i;

const MULTIPLIERS: Readonly<Record<string, number>> = { k: 1e3, m: 1e6, b: 1e9 };

export function validateAutoLabelRule(
  pattern: string,
  flags?: string,
  context?: { valueType?: LabelValueType | undefined; valueTemplate?: string | undefined },
): RuleValidation {
  try {
    // Compiled with the flags that evaluation will use, so bad flags are reported here too.
    new RegExp(pattern, effectiveFlags(flags));
  } catch (error) {
    return report([`Invalid regex pattern: ${messageOf(error) || 'Unknown error'}`], []);
  }
  const errors: string[] = [];
  const warnings: string[] = [];
  if (NESTED_QUANTIFIER.test(pattern)) {
    errors.push(
      'Pattern contains nested quantifiers which can cause catastrophic backtracking (ReDoS). Simplify the pattern to avoid nested repetition like (a+)+.',
    );
  }
  const template = context?.valueTemplate;
  // A context without valueType means a plain label, for which capture groups make no difference.
  // With no context at all, the label is taken to store values.
  if (context && !context.valueType) {
    if (template) warnings.push(`valueTemplate is ignored: ${PLAIN_LABEL_VALUE_IGNORED}`);
  } else if (!hasCaptureGroup(pattern) && !(template && !/\$\d/.test(template))) {
    // A template without $1 or the like gives a fixed value, so it silences this warning.
    warnings.push(
      'Pattern has no capture groups. The entire match will be used as the label value. Add capture groups (parentheses) to extract specific parts.',
    );
  }
  return report(errors, warnings);
}

export function validateSemanticAutoLabelRule(
  rule: { semantic?: unknown; threshold?: unknown; value?: unknown },
  context?: { valueType?: LabelValueType | undefined },
): RuleValidation {
  const { semantic, threshold, value } = rule;
  const errors: string[] = [];
  const warnings: string[] = [];
  // The three checks exclude one another: a question that is too long gets that error alone and no
  // remark on its wording.
  if (typeof semantic !== 'string' || !semantic.trim()) {
    errors.push('Semantic rule needs a non-empty "semantic" question, e.g. "Is the user asking about billing?"');
  } else if (semantic.length > MAX_QUESTION_CHARS) {
    errors.push(`Semantic question is too long (${semantic.length} > ${MAX_QUESTION_CHARS} characters)`);
  } else if (!YES_NO_QUESTION.test(semantic)) {
    warnings.push('Semantic rules work best as a yes/no question ("Is the user asking about billing?")');
  }
  if (threshold !== undefined) {
    if (!isThreshold(threshold)) {
      errors.push('Semantic rule threshold must be a number greater than 0 and at most 1 (default 0.9)');
    } else if (threshold < 0.5) {
      warnings.push('A threshold below 0.5 applies the label when the model leans "no" — probably not intended');
    }
  }
  if (value !== undefined) {
    if (typeof value !== 'string') errors.push('Semantic rule value must be a string');
    else if (context && !context.valueType) warnings.push(`value is ignored: ${PLAIN_LABEL_VALUE_IGNORED}`);
  }
  return report(errors, warnings);
}

/** What the regex rules of a workspace find in a user's message, without what the session has already. */
export function evaluateAutoLabels(
  message: string,
  labels: readonly LabelNode[],
  existingEntries: readonly string[] = [],
): AutoLabelMatch[] {
  const text = stripCode(message);
  // Entries of the session and those found on the way share one set, so a repeated find is dropped
  // just like one that the session has.
  const seen = new LabelEntrySet(existingEntries, foldsValueCase(labels));
  const kept: AutoLabelMatch[] = [];
  for (const { label, rule } of collectAutoLabelRules(labels)) {
    if (!isRegexAutoLabelRule(rule)) continue;
    for (const match of evaluateRegexRule(text, label, rule)) {
      if (kept.length === MAX_MATCHES_PER_MESSAGE) break;
      const entry = autoLabelMatchToEntry(match);
      if (seen.has(entry)) continue;
      seen.add(entry);
      kept.push(match);
    }
    // The inner break leaves only the current rule; this one ends the walk over the rules.
    if (kept.length === MAX_MATCHES_PER_MESSAGE) break;
  }
  // "cost unknown, cost 5" on a number label yields a bare match and the value 5, and only the
  // value stays. This happens after the limit of ten is applied, so fewer than ten may be returned
  // even if more were found.
  const withValue = new Set(kept.filter((match) => match.value).map((match) => match.labelId));
  return kept.filter((match) => match.value || !withValue.has(match.labelId));
}

export function evaluateRegexRule(message: string, label: LabelNode, rule: RegexAutoLabelRule): AutoLabelMatch[] {
  const { pattern, valueTemplate } = rule;
  // A plain label can be added only once, so its first match settles the rule; a label with values
  // may take a different one from each match.
  const limit = label.valueType ? Infinity : 1;
  const { matches, error } = searchWithTimeLimit(message, pattern, effectiveFlags(rule.flags), limit);
  if (error) console.warn(`[AutoLabel] Invalid regex for label "${label.id}": ${pattern}`, error);
  return matches.map((groups) => {
    const [whole, first] = groups;
    // $0 in a template is the whole match, and a group that took no part gives empty text:
    // '$3-$1-$2$4' on 01/30/2026 with an absent fourth group becomes 2026-01-30. Without a
    // template the first group counts, even if it is unset; the whole match is used only when the
    // pattern has no groups.
    const raw = valueTemplate
      ? valueTemplate.replace(/\$(\d+)/g, (_reference, group: string) => groups[Number(group)] ?? '')
      : groups.length > 1
        ? first
        : whole;
    return { labelId: label.id, value: ruleValue(label, raw), matchedText: whole ?? '', via: 'regex' };
  });
}

/** The entries that matches add to a session. */
export function newAutoLabelEntries(
  existingEntries: readonly string[],
  matches: readonly AutoLabelMatch[],
  labels: readonly LabelNode[],
): string[] {
  const seen = new LabelEntrySet(existingEntries, foldsValueCase(labels));
  // Values go in first, so that a bare match of the same label finds the label present and is
  // dropped.
  const valuesFirst = [...matches.filter((match) => match.value), ...matches.filter((match) => !match.value)];
  return valuesFirst.map(autoLabelMatchToEntry).filter((entry) => {
    if (seen.has(entry)) return false;
    seen.add(entry);
    return true;
  });
}

export function autoLabelMatchToEntry(match: AutoLabelMatch): string {
  // An empty value has to become undefined, which stands for the bare label.
  return formatLabelEntry(match.labelId, match.value || undefined);
}

/** All rules of the tree, a label's own before those of its children. */
export function collectAutoLabelRules(labels: readonly LabelNode[]): { label: LabelNode; rule: AutoLabelRule }[] {
  return labels.flatMap((label) => [
    ...wellFormedRules(label).map((rule) => ({ label, rule })),
    ...collectAutoLabelRules(label.children ?? []),
  ]);
}

export function isRegexAutoLabelRule(rule: AutoLabelRule): rule is RegexAutoLabelRule {
  // A rule with both a pattern and a question counts as a regex rule, since the semantic test
  // excludes these. A rule with neither is passed over by both evaluations.
  return 'pattern' in rule && typeof rule.pattern === 'string';
}

export function isSemanticAutoLabelRule(rule: AutoLabelRule): rule is SemanticAutoLabelRule {
  return !isRegexAutoLabelRule(rule) && typeof rule.semantic === 'string';
}

export function isThreshold(value: unknown): value is number {
  // NaN fails both comparisons and is refused as well.
  return typeof value === 'number' && value > 0 && value <= 1;
}

/** Code in a message is not what the user says. */
export function stripCode(message: string): string {
  // Fenced blocks go first; otherwise the inline expression could pair up the backticks of the
  // fences. The lazy middle stops at the nearest closing fence and keeps the prose between two
  // blocks.
  return message.replace(/```[\s\S]*?```/g, '').replace(/`[^`]+`/g, '');
}

/** The value to store; empty where the label takes none or would refuse it. */
export function ruleValue(label: LabelNode, raw: string | null | undefined): string {
  if (!label.valueType || !raw) return '';
  // Normalizing precedes the check, so "$45,000" passes as 45000 for a number label, while
  // "unknown" is refused and leaves the bare label.
  const value = normalizeValue(raw, label.valueType);
  return validateLabelValue(value, label.valueType) ? value : '';
}

export function normalizeValue(raw: string, valueType: LabelValueType): string {
  if (valueType === 'number') return normalizeNumber(raw);
  return valueType === 'link' ? raw.trim() : raw;
}

/** "$45,000" → "45000", "1.5M" → "1500000". */
export function normalizeNumber(raw: string): string {
  // One leading currency sign and all commas are dropped before the number is read.
  const text = raw.replace(/^[$€£¥]/, '').replaceAll(',', '');
  const [, digits, unit] = /^(-?\d+(?:\.\d*)?)\s*([kmb])$/i.exec(text) ?? [];
  if (digits && unit) {
    // Fifteen digits are exact: 1.005 * 1000 is 1004.9999999999999.
    const value = Number((Number(digits) * (MULTIPLIERS[unit.toLowerCase()] ?? 1)).toPrecision(15));
    // Whole results carry no decimals, others exactly two: 1.2345k gives 1234.50.
    return value.toFixed(Number.isInteger(value) ? 0 : 2);
  }
  // parseFloat reads as far as it can, so "12abc" gives 12. Text without a number is returned for
  // the later check to refuse.
  const value = Number.parseFloat(text);
  return Number.isFinite(value) ? String(value) : text;
}

export function hasCaptureGroup(pattern: string): boolean {
  // Escapes are removed before character classes, so that an escaped bracket does not end a class
  // too early. What is left has only parentheses that are syntax.
  const groups = pattern.replace(/\\[\s\S]/g, '').replace(/\[[^\]]*\]/g, '');
  return /\((?!\?)|\(\?<(?![=!])/.test(groups);
}

/** The file is edited by hand: a rule that is none must not stop the others. */
function wellFormedRules({ autoRules }: LabelNode): AutoLabelRule[] {
  if (!Array.isArray(autoRules)) return [];
  // A null field passes like a missing one. The threshold is not checked here; the semantic
  // evaluation replaces an unusable one with its default.
  return autoRules.filter(
    (rule: unknown) =>
      isRecord(rule) && [rule.flags, rule.valueTemplate, rule.value].every((text) => typeof (text ?? '') === 'string'),
  );
}

function effectiveFlags(flags: string | undefined): string {
  // Given flags replace the default altogether, so "m" alone makes the pattern case-sensitive. The
  // g is added because a search has to get past its first match.
  if (!flags) return 'gi';
  return flags.includes('g') ? flags : `${flags}g`;
}

function report(errors: string[], warnings: string[]): RuleValidation {
  // Warnings leave a rule valid; only errors make it invalid.
  return { valid: errors.length === 0, errors, warnings };
}
