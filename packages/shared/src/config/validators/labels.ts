/*
 * Checks the label tree of a workspace, read from disk or given as text. Once the text fits the
 * schema, the tree is flattened into a list of places, and the checks for duplicate IDs, depth and
 * automatic rules all work on that list. A schema error therefore hides the findings of these
 * checks until it is corrected.
 */
import { join } from 'node:path';
import { z } from 'zod';
import { EntityColorSchema } from '../../colors/schema.ts';
import { validateAutoLabelRule, validateSemanticAutoLabelRule } from '../../labels/auto.ts';
import type { ValidationIssue, ValidationResult } from '../validation-types.ts';
import { errorIssue, validateFile, validateJson, warningIssue } from './report.ts';

const FILE = 'labels/config.json';
/**
 * Counted from 1 for the labels at the top, so a label at level 5 may exist but may not have
 * children.
 */
const MAX_DEPTH = 5;

/**
 * Every field is optional because the two kinds of rule share one object; superRefine then checks
 * which fields go together. The threshold range leaves out 0 and includes 1.
 */
const AutoRuleSchema = z
  .object({
    pattern: z.string().min(1, 'Auto-label rule pattern must not be empty').optional(),
    flags: z.string().optional(),
    valueTemplate: z.string().optional(),
    semantic: z.string().min(1, 'Semantic auto-label rule question must not be empty').optional(),
    threshold: z.number().gt(0, 'threshold must be greater than 0').max(1, 'threshold must be at most 1').optional(),
    value: z.string().optional(),
    description: z.string().optional(),
  })
  .superRefine((rule, context) => {
    // Each check that applies adds its own issue, so a semantic rule with both flags and a
    // valueTemplate gets two. The path is relative to the rule and ends up as, for example,
    // 'labels.0.autoRules.0.flags' in the report.
    for (const { field, message, applies } of RULE_KIND_CHECKS) {
      if (applies(rule)) context.addIssue({ code: 'custom', path: [field], message });
    }
  });

/**
 * The fields that depend on the kind of rule. The description is left out because both kinds may
 * have one.
 */
interface RuleFields {
  pattern?: string | undefined;
  semantic?: string | undefined;
  flags?: string | undefined;
  valueTemplate?: string | undefined;
  threshold?: number | undefined;
  value?: string | undefined;
}

/**
 * Both tests demand that the other kind is absent. A rule with pattern and semantic together is
 * then neither, and gets the "not both" issue without further ones about its other fields.
 */
const isSemantic = (rule: RuleFields) => rule.semantic !== undefined && rule.pattern === undefined;
const isRegex = (rule: RuleFields) => rule.pattern !== undefined && rule.semantic === undefined;

/** A rule is a regular expression or a question to the decision model, and each kind has fields of its own. */
const RULE_KIND_CHECKS: { field: string; message: string; applies: (rule: RuleFields) => boolean }[] = [
  {
    field: 'pattern',
    message: 'Auto-label rule needs a "pattern" (regex) or a "semantic" (yes/no question for the decision model)',
    applies: (rule) => rule.pattern === undefined && rule.semantic === undefined,
  },
  {
    field: 'semantic',
    message: 'Auto-label rule must be either a regex rule ("pattern") or a semantic rule ("semantic"), not both',
    applies: (rule) => rule.pattern !== undefined && rule.semantic !== undefined,
  },
  {
    field: 'flags',
    message: 'Semantic rules have no regex flags',
    applies: (rule) => isSemantic(rule) && rule.flags !== undefined,
  },
  {
    field: 'valueTemplate',
    message: 'Semantic rules use "value", not "valueTemplate"',
    applies: (rule) => isSemantic(rule) && rule.valueTemplate !== undefined,
  },
  {
    field: 'threshold',
    message: 'Regex rules have no threshold',
    applies: (rule) => isRegex(rule) && rule.threshold !== undefined,
  },
  {
    field: 'value',
    message: 'Regex rules use "valueTemplate", not "value"',
    applies: (rule) => isRegex(rule) && rule.value !== undefined,
  },
];

/**
 * IDs such as 'a', 'bug' and 'front-end' pass; 'Bug', '-bug' and 'bug-' fail, since a hyphen may
 * stand only between other characters. That an ID is unique cannot be seen from one label and is
 * checked by duplicateIds.
 */
const LabelSchema = z.object({
  id: z
    .string()
    .regex(
      /^[a-z0-9]([a-z0-9-]*[a-z0-9])?$/,
      'Label ID must be a simple slug (lowercase alphanumeric + hyphens, e.g., "bug", "frontend")',
    ),
  name: z.string().min(1, 'Label name is required'),
  color: EntityColorSchema.optional(),
  icon: z.string().optional(),
  valueType: z.enum(['string', 'number', 'date', 'link']).optional(),
  autoRules: z.array(AutoRuleSchema).optional(),
  // A getter puts off the reference to LabelSchema until the constant has its value. A plain
  // property would read it during its own initialisation and throw.
  get children() {
    return z.array(LabelSchema).optional();
  },
});

type Label = z.infer<typeof LabelSchema>;

const LabelsSchema = z.object({ version: z.int().min(1), labels: z.array(LabelSchema) });

export function validateLabels(workspaceRootPath: string): ValidationResult {
  // Only a warning, so a workspace without this file still gets a valid report.
  const missing = warningIssue(FILE, '', 'Labels config does not exist (no labels configured)');
  return validateFile(join(workspaceRootPath, FILE), missing, validateLabelsContent);
}

export function validateLabelsContent(text: string): ValidationResult {
  return validateJson(text, FILE, LabelsSchema, ({ labels }) => {
    const places = listPlaces(labels, 'labels');
    return [...duplicateIds(places), ...tooDeep(places), ...ruleProblems(places)];
  });
}

/**
 * Keeps a label together with its position, so that the checks can run over a flat list without
 * walking the tree themselves.
 */
interface LabelPlace {
  label: Label;
  /** As issues name it: "labels[1].children[0]". */
  path: string;
  /** 1 at the top. */
  level: number;
}

/** The labels of a tree in document order. */
function listPlaces(labels: Label[], listPath: string, level = 1): LabelPlace[] {
  return labels.flatMap((label, i) => {
    const path = `${listPath}[${i}]`;
    // A parent comes before its children, and they before the next sibling. If the first of two
    // labels has one child, the result is labels[0] at level 1, labels[0].children[0] at level 2
    // and labels[1] at level 1.
    return [{ label, path, level }, ...listPlaces(label.children ?? [], `${path}.children`, level + 1)];
  });
}

/**
 * The first label in document order keeps the ID and each later one is reported, whatever its
 * level. The same ID at labels[0] and labels[1].children[0] gives one error, at
 * 'labels[1].children[0].id'.
 */
function duplicateIds(places: LabelPlace[]): ValidationIssue[] {
  const seen = new Set<string>();
  return places.flatMap(({ label: { id }, path }) => {
    if (!seen.has(id)) {
      seen.add(id);
      return [];
    }
    return errorIssue(
      FILE,
      `${path}.id`,
      `Duplicate label ID '${id}' — IDs must be globally unique across the tree`,
      'Each label must have a unique ID regardless of nesting level',
    );
  });
}

function tooDeep(places: LabelPlace[]): ValidationIssue[] {
  // Comparing with exactly the last permitted level gives one error per branching label there,
  // however far the tree goes on below it. An empty children list is accepted.
  return places
    .filter(({ label, level }) => level === MAX_DEPTH && label.children?.length)
    .map(({ path }) =>
      errorIssue(
        FILE,
        `${path}.children`,
        `Label tree exceeds maximum depth of ${MAX_DEPTH} levels`,
        `Flatten the hierarchy — ${MAX_DEPTH} levels should be sufficient for any organization scheme`,
      ),
    );
}

function ruleProblems(places: LabelPlace[]): ValidationIssue[] {
  return places.flatMap(({ label: { autoRules = [], valueType }, path }) =>
    autoRules.flatMap(({ pattern, flags, valueTemplate, semantic, threshold, value }, i) => {
      // The schema has already ensured that exactly one of pattern and semantic is present, so
      // this one test settles the kind. The empty-string fallback for semantic below serves the
      // type checker and is not reached by a parsed rule.
      const isRegexRule = pattern !== undefined;
      const { errors, warnings } = isRegexRule
        ? validateAutoLabelRule(pattern, flags, { valueType, valueTemplate })
        : validateSemanticAutoLabelRule({ semantic: semantic ?? '', threshold, value }, { valueType });
      const place = `${path}.autoRules[${i}].${isRegexRule ? 'pattern' : 'semantic'}`;
      const suggestion = isRegexRule
        ? 'Fix the regex pattern or remove the rule'
        : 'Fix the semantic rule or remove it';
      // Errors carry the suggestion and make the report invalid; warnings carry none and leave it
      // valid.
      return [
        ...errors.map((message) => errorIssue(FILE, place, message, suggestion)),
        ...warnings.map((message) => warningIssue(FILE, place, message)),
      ];
    }),
  );
}
