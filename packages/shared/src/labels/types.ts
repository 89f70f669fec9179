import type { EntityColor } from '../colors/types.ts';

/** The file `labels/config.json` of a workspace. */
export interface LabelConfig {
  version: number;
  /** Top level of the tree, in display order. */
  labels: LabelNode[];
}

export interface LabelNode {
  /** Lowercase letters, digits and inner hyphens; unique in the whole tree. Sessions refer to it. */
  id: string;
  name: string;
  color?: EntityColor | undefined;
  icon?: string | undefined;
  /** Absent: sessions have the label or not. Present: they may give it a value. */
  valueType?: LabelValueType | undefined;
  autoRules?: AutoLabelRule[] | undefined;
  children?: LabelNode[] | undefined;
}

export type LabelValueType = 'string' | 'number' | 'date' | 'link';

/** Applies its label when a user's message matches. */
export type AutoLabelRule = RegexAutoLabelRule | SemanticAutoLabelRule;

export interface RegexAutoLabelRule {
  pattern: string;
  /** "gi" when absent; "g" is always added. */
  flags?: string | undefined;
  /** Value to store, in which "$1" stands for the first capture group. */
  valueTemplate?: string | undefined;
  description?: string | undefined;
}

export interface SemanticAutoLabelRule {
  /** A yes/no question about the message, put to the decision model. */
  semantic: string;
  /** Probability of "yes" that is needed, above 0 and up to 1. */
  threshold?: number | undefined;
  /** Value to store with the label. */
  value?: string | undefined;
  description?: string | undefined;
}
