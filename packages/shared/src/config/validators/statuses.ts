/*
 * Checks the status configuration of a workspace, from disk or as text. Both ways lead through the
 * schema, which judges one status at a time, to a second check for rules that span the whole list,
 * such as unique IDs and required statuses. A missing file only yields a warning, because defaults
 * apply then.
 */
import { join } from 'node:path';
import { z } from 'zod';
import { EntityColorSchema } from '../../colors/schema.ts';
import type { ValidationIssue, ValidationResult } from '../validation-types.ts';
import { errorIssue, validateFile, validateJson, warningIssue } from './report.ts';

const FILE = 'statuses/config.json';
/**
 * Statuses with these IDs must be in the list, and they are also the ones expected to have isFixed
 * set.
 */
const REQUIRED_IDS = ['todo', 'done', 'cancelled'];

const StatusesSchema = z.object({
  version: z.int().min(1),
  statuses: z.array(
    z.object({
      id: z.string().regex(/^[a-z0-9-]+$/, 'Status ID must be lowercase alphanumeric with hyphens'),
      label: z.string().min(1, 'Status label is required'),
      color: EntityColorSchema.optional(),
      icon: z.string().optional(),
      category: z.enum(['open', 'closed']),
      isFixed: z.boolean(),
      isDefault: z.boolean(),
      order: z.int().min(0),
    }),
  ),
  defaultStatusId: z.string().min(1),
});

export function validateStatuses(workspaceRootPath: string): ValidationResult {
  const missing = warningIssue(
    FILE,
    '',
    'Status config does not exist (using defaults)',
    'Statuses will use default configuration. Edit to customize.',
  );
  return validateFile(join(workspaceRootPath, FILE), missing, validateStatusesContent);
}

export function validateStatusesContent(text: string): ValidationResult {
  return validateJson(text, FILE, StatusesSchema, checkStatuses);
}

/**
 * Collects the issues instead of stopping at the first one. An empty list passes the schema and
 * gives six here: three missing required statuses, an unknown default and no open status as
 * errors, and no closed status as a warning.
 */
function checkStatuses({ statuses, defaultStatusId }: z.infer<typeof StatusesSchema>): ValidationIssue[] {
  const ids = statuses.map((status) => status.id);
  const issues: ValidationIssue[] = [];
  for (const id of REQUIRED_IDS.filter((required) => !ids.includes(required))) {
    const suggestion = `Add the '${id}' status - it's required for the system to function`;
    issues.push(errorIssue(FILE, 'statuses', `Required fixed status '${id}' is missing`, suggestion));
  }
  for (const id of ids.filter((id, i) => ids.indexOf(id) < i)) {
    const suggestion = 'Each status must have a unique ID';
    issues.push(errorIssue(FILE, `statuses[id=${id}]`, `Duplicate status ID '${id}'`, suggestion));
  }
  if (!ids.includes(defaultStatusId)) {
    issues.push(
      errorIssue(
        FILE,
        'defaultStatusId',
        `Default status '${defaultStatusId}' does not exist in statuses array`,
        'Set defaultStatusId to an existing status ID (typically "todo")',
      ),
    );
  }
  // Covers only required statuses that are present; absent ones were reported above. Other
  // statuses may have either value of isFixed.
  for (const { id } of statuses.filter((status) => REQUIRED_IDS.includes(status.id) && !status.isFixed)) {
    issues.push(
      warningIssue(
        FILE,
        `statuses[id=${id}].isFixed`,
        `Status '${id}' should have isFixed: true`,
        'This is a required system status and should be marked as fixed',
      ),
    );
  }
  if (!statuses.some((status) => status.category === 'open')) {
    const message = 'No status with category "open" - sessions will not appear in inbox';
    issues.push(errorIssue(FILE, 'statuses', message));
  }
  if (!statuses.some((status) => status.category === 'closed')) {
    const message = 'No status with category "closed" - sessions cannot be archived';
    issues.push(warningIssue(FILE, 'statuses', message));
  }
  return issues;
}
