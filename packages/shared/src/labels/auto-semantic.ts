/*
 * Puts the semantic label rules of a workspace to a decision model as yes/no questions about one
 * message and turns confident answers into label matches. Rules whose entry is to be skipped drop
 * out first, then the rest go out in groups, one call after another, until the rules or the free
 * places run out. An unanswered call ends the loop, and the matches of earlier groups are still
 * returned.
 */
import { messageOf } from '../utils/errors.ts';
import { cutText } from '../utils/text.ts';
import {
  type AutoLabelMatch,
  autoLabelMatchToEntry,
  collectAutoLabelRules,
  isSemanticAutoLabelRule,
  isThreshold,
  MAX_MATCHES_PER_MESSAGE,
  ruleValue,
  stripCode,
} from './auto.ts';
import type { LabelNode, SemanticAutoLabelRule } from './types.ts';
import { foldsValueCase, formatLabelEntry, LabelEntrySet } from './values.ts';

/** Questions to the decision model about one message. */
export interface SemanticRuleRequest {
  state: { user_message: string };
  questions: Record<string, { type: 'noul'; instructions: string }>;
}

/** Undefined when the decision model is not available. */
export type AskSemanticRules = (request: SemanticRuleRequest) => Promise<SemanticRuleAnswers | undefined>;

export interface SemanticRuleAnswers {
  /** By key of the question; `noul` is the probability of "yes". */
  answers: Readonly<Record<string, { type: string; noul?: number | undefined }>>;
}

const MAX_MESSAGE_CHARS = 8000;
const MIN_MESSAGE_CHARS = 20;
const RULES_PER_CALL = 20;
const DEFAULT_THRESHOLD = 0.9;

/**
 * Asks the decision model which semantic rules apply to a user's message. Never rejects: without an answer, it returns
 * what it has.
 */
export async function evaluateSemanticAutoLabels(
  message: string,
  labels: readonly LabelNode[],
  decide: AskSemanticRules,
  { skipEntries = [] }: { skipEntries?: readonly string[] } = {},
): Promise<AutoLabelMatch[]> {
  const seen = new LabelEntrySet(skipEntries, foldsValueCase(labels));
  // Filtering comes before grouping, so a rule that could add nothing takes no place in a call.
  const rules = collectSemanticAutoLabelRules(labels).filter(
    ({ label, rule }) => !seen.has(semanticRuleEntry(label, rule)),
  );
  const text = cutText(stripCode(message).trim(), MAX_MESSAGE_CHARS);
  const kept: AutoLabelMatch[] = [];
  // The length is taken after code is stripped and the ends are trimmed, so a message that is
  // mostly code may cause no call.
  if (text.length < MIN_MESSAGE_CHARS) return kept;

  const keptEntries = new LabelEntrySet([], foldsValueCase(labels));
  // With 25 rules the first call carries 20 and the second 5; the second is not made once ten
  // matches are kept.
  for (let start = 0; start < rules.length && kept.length < MAX_MATCHES_PER_MESSAGE; start += RULES_PER_CALL) {
    const chunk = rules.slice(start, start + RULES_PER_CALL);
    const answers = await ask(decide, text, chunk);
    if (!answers) break;
    for (const [index, { label, rule }] of chunk.entries()) {
      // Question keys start again at rule_0 in every group, so an answer belongs to the rule at
      // that index of the chunk, not of the whole list.
      const answer = answers[`rule_${index}`];
      const probability = answer?.type === 'noul' ? answer.noul : undefined;
      const threshold = isThreshold(rule.threshold) ? rule.threshold : DEFAULT_THRESHOLD;
      // A probability equal to the threshold counts as a yes; a missing answer or one of another
      // type counts as a no.
      if (probability === undefined || probability < threshold || kept.length === MAX_MATCHES_PER_MESSAGE) continue;
      const match: AutoLabelMatch = {
        labelId: label.id,
        value: ruleValue(label, rule.value),
        matchedText: rule.semantic,
        via: 'semantic',
        probability,
      };
      const entry = autoLabelMatchToEntry(match);
      // Two questions may lead to the same label and value; the first that passes its threshold
      // stands for both.
      if (keptEntries.has(entry)) continue;
      keptEntries.add(entry);
      kept.push(match);
    }
  }
  return kept;
}

export function collectSemanticAutoLabelRules(
  labels: readonly LabelNode[],
): { label: LabelNode; rule: SemanticAutoLabelRule }[] {
  return collectAutoLabelRules(labels).flatMap(({ label, rule }) =>
    isSemanticAutoLabelRule(rule) ? [{ label, rule }] : [],
  );
}

/** What the rule would add to a session. */
export function semanticRuleEntry(label: LabelNode, rule: SemanticAutoLabelRule): string {
  return formatLabelEntry(label.id, ruleValue(label, rule.value) || undefined);
}

async function ask(
  decide: AskSemanticRules,
  message: string,
  rules: readonly { rule: SemanticAutoLabelRule }[],
): Promise<SemanticRuleAnswers['answers'] | undefined> {
  const questions = rules.map(
    ({ rule }, index) => [`rule_${index}`, { type: 'noul', instructions: rule.semantic }] as const,
  );
  try {
    const result = await decide({ state: { user_message: message }, questions: Object.fromEntries(questions) });
    return result?.answers;
  } catch (error) {
    // A rejected call ends up as undefined here, which the caller treats like an unavailable
    // model.
    console.warn('[AutoLabel] Semantic rule evaluation failed:', messageOf(error));
    return undefined;
  }
}
