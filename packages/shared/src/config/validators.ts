/** Validators of every configuration file. They report what they find and never change or repair anything. */
export * from './validators/all.ts';
export * from './validators/app-files.ts';
export * from './validators/labels.ts';
export * from './validators/permissions.ts';
export { formatValidationResult } from './validators/report.ts';
export * from './validators/skills.ts';
export * from './validators/sources.ts';
export * from './validators/statuses.ts';
export * from './validators/themes.ts';
export * from './validators/tool-icons.ts';
