/*
 * Supplies the steps that the validators are built from, and the text form of their reports. A
 * file passes from validateFile to a validator of its text, for JSON validateJson, and on to
 * validateValue. A failure at one step becomes an issue and the later steps are skipped. Every
 * report is put together by reportOf, which alone decides whether it is valid.
 */
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { z } from 'zod';
import { safeJsonParse } from '../../utils/files.ts';
import type { ValidationIssue, ValidationResult } from '../validation-types.ts';

export function errorIssue(file: string, path: string, message: string, suggestion?: string): ValidationIssue {
  // Without a suggestion the key is left out altogether, since spreading undefined adds nothing.
  return { file, path, message, severity: 'error', ...(suggestion && { suggestion }) };
}

export function warningIssue(file: string, path: string, message: string, suggestion?: string): ValidationIssue {
  return { file, path, message, severity: 'warning', ...(suggestion && { suggestion }) };
}

/** Sorts issues into errors and warnings, each in the given order. */
export function reportOf(issues: ValidationIssue[]): ValidationResult {
  // Warnings never affect validity, and an empty list of issues gives a valid report.
  const errors = issues.filter((issue) => issue.severity === 'error');
  return { valid: errors.length === 0, errors, warnings: issues.filter((issue) => issue.severity === 'warning') };
}

/**
 * Validity is worked out afresh from the joined issues, so one error in one report makes the whole
 * invalid. The order of the reports is kept within the errors and within the warnings.
 */
export function mergeReports(reports: ValidationResult[]): ValidationResult {
  return reportOf(reports.flatMap((report) => [...report.errors, ...report.warnings]));
}

/**
 * Validates a file through its text.
 * @param missing what to report when there is no such file
 */
export function validateFile(
  path: string,
  missing: ValidationIssue,
  validate: (text: string) => ValidationResult,
  readFailure = 'Cannot read file',
): ValidationResult {
  // The caller settles through the severity of this issue whether an absent file makes the report
  // invalid.
  if (!existsSync(path)) return reportOf([missing]);
  let text: string;
  try {
    text = readFileSync(path, 'utf8');
  } catch (error) {
    // An existing path can still fail to be read, for instance when it is a folder. The validator
    // is called outside the try block, so its own exceptions are not taken for read failures.
    return reportOf([errorIssue(missing.file, '', `${readFailure}: ${reasonOf(error)}`)]);
  }
  return validate(text);
}

/** Validates a JSON text: its syntax, then its schema, and only when both hold, the rules beyond the schema. */
export function validateJson<Document>(
  text: string,
  file: string,
  schema: z.ZodType<Document>,
  rules: (document: Document) => ValidationIssue[] = () => [],
): ValidationResult {
  let value: unknown;
  try {
    value = safeJsonParse(text);
  } catch (error) {
    return reportOf([errorIssue(file, '', `Invalid JSON: ${reasonOf(error)}`)]);
  }
  return validateValue(value, file, schema, rules);
}

export function validateValue<Document>(
  value: unknown,
  file: string,
  schema: z.ZodType<Document>,
  rules: (document: Document) => ValidationIssue[] = () => [],
): ValidationResult {
  // The rules receive the data as the schema returns it, not the raw value, and are not called at
  // all when the schema fails.
  const parsed = schema.safeParse(value);
  return reportOf(parsed.success ? rules(parsed.data) : schemaIssues(parsed.error, file));
}

function schemaIssues(error: z.ZodError, file: string): ValidationIssue[] {
  // A path of 'workspaces', 0, 'id' becomes 'workspaces.0.id'. An issue with the document as a
  // whole has an empty path and is shown as 'root'.
  return error.issues.map((issue) => errorIssue(file, issue.path.join('.') || 'root', issue.message));
}

export function reasonOf(error: unknown): string {
  // Covers thrown values that are not errors as well as errors with an empty message.
  return (error instanceof Error && error.message) || 'Unknown error';
}

/** Names of the folders in a folder, links to folders included. */
export function listFolders(path: string): string[] {
  // statSync follows links, which is why links to folders count. For a broken link it returns
  // undefined instead of throwing, and the name is dropped. The folder itself must exist, or
  // readdirSync throws.
  return readdirSync(path).filter((name) => statSync(join(path, name), { throwIfNoEntry: false })?.isDirectory());
}

/** Validates every folder of a folder, or warns that there is none. */
export function validateFolders(
  path: string,
  file: string,
  messages: { missing: string; empty: string },
  validate: (name: string) => ValidationResult,
): ValidationResult {
  // Missing and empty are told apart by their messages, but both are warnings and leave the report
  // valid.
  if (!existsSync(path)) return reportOf([warningIssue(file, '', messages.missing)]);
  const names = listFolders(path);
  return names.length === 0 ? reportOf([warningIssue(file, '', messages.empty)]) : mergeReports(names.map(validate));
}

/** The report as people and agents read it. */
export function formatValidationResult({ valid, errors, warnings }: ValidationResult): string {
  if (valid && warnings.length === 0) return 'All configuration files are valid.';
  // The empty string after the errors puts a blank line before the warnings.
  return [
    valid ? 'Configuration is valid with warnings:' : 'Configuration has errors:',
    '',
    ...(errors.length > 0 ? ['**Errors:**', ...errors.flatMap(formatIssue), ''] : []),
    ...(warnings.length > 0 ? ['**Warnings:**', ...warnings.flatMap(formatIssue)] : []),
  ].join('\n');
}

function formatIssue({ file, path, message, suggestion }: ValidationIssue): string[] {
  const line = `- \`${file}\` at \`${path}\`: ${message}`;
  return suggestion ? [line, `  → ${suggestion}`] : [line];
}
