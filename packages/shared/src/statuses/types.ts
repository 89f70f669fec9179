import type { EntityColor } from '../colors/types.ts';

/** The file `statuses/config.json` of a workspace. */
export interface StatusConfig {
  version: number;
  /** In any order: `order` decides. */
  statuses: SessionStatusDef[];
  defaultStatusId: string;
}

export interface SessionStatusDef {
  /** Lowercase letters, digits and hyphens. Sessions refer to it. */
  id: string;
  label: string;
  color?: EntityColor | undefined;
  /** An emoji or the address of an image. */
  icon?: string | undefined;
  /** Open statuses make up the inbox, closed ones the completed list. */
  category: StatusCategory;
  /** Cannot be deleted or change its category. */
  isFixed: boolean;
  /** Comes with every workspace: can be changed but not deleted. */
  isDefault: boolean;
  order: number;
}

export type StatusCategory = 'open' | 'closed';
