/*
 * Checks config.json and preferences.json in the configuration folder. Each goes through
 * validateFile and validateJson, so the rules beyond the schema see only a document that already
 * fits it. A missing config.json is an error and makes the report invalid, while missing
 * preferences only bring a warning.
 */
import { join } from 'node:path';
import { z } from 'zod';
import { SUPPORTED_LANGUAGE_CODES } from '../../i18n/languages.ts';
import { isValidProviderAuthCombination } from '../llm-connections.ts';
import { CONFIG_DIR } from '../paths.ts';
import { THINKING_LEVEL_IDS } from '../thinking-levels.ts';
import type { ValidationIssue, ValidationResult } from '../validation-types.ts';
import { errorIssue, validateFile, validateJson, warningIssue } from './report.ts';

const CONFIG_FILE = 'config.json';
const PREFERENCES_FILE = 'preferences.json';

/**
 * The creation time must be a whole number above zero, so 0 and 1.5 both fail. Keys that are not
 * listed raise no issue, as zod objects drop them from the parsed data.
 */
const WorkspaceSchema = z.object({
  id: z.string().min(1),
  name: z.string().min(1),
  slug: z.string().optional(),
  createdAt: z.int().positive(),
  sessionId: z.string().optional(),
  iconUrl: z.string().optional(),
});

/**
 * Provider and authentication type are checked here one by one; whether they go together is
 * decided in checkReferences. The models list may mix plain strings with objects that have an id.
 */
const LlmConnectionSchema = z.object({
  slug: z.string().min(1),
  name: z.string().min(1),
  providerType: z.enum([
    'anthropic',
    'openai',
    'openai_compat',
    'omni',
    'omni_compat',
    'copilot',
    // The start-up migrations rewrite these.
    'anthropic_compat',
    'bedrock',
    'vertex',
  ]),
  authType: z.enum([
    'api_key',
    'api_key_with_endpoint',
    'oauth',
    'iam_credentials',
    'bearer_token',
    'service_account_file',
    'environment',
    'none',
  ]),
  baseUrl: z.string().optional(),
  models: z.array(z.union([z.string(), z.object({ id: z.string() })])).optional(),
  defaultModel: z.string().optional(),
  modelSelectionMode: z.enum(['automaticallySyncedFromProvider', 'userDefined3Tier']).optional(),
  customEndpoint: z
    .object({ api: z.enum(['openai-completions', 'anthropic-messages']), supportsImages: z.boolean().optional() })
    .optional(),
  createdAt: z.number(),
});

/**
 * The two active IDs may be null but not absent: a file without the key fails the schema. Both
 * connection fields may be left out.
 */
const StoredConfigSchema = z.object({
  workspaces: z.array(WorkspaceSchema),
  activeWorkspaceId: z.string().nullable(),
  activeSessionId: z.string().nullable(),
  llmConnections: z.array(LlmConnectionSchema).optional(),
  defaultLlmConnection: z.string().optional(),
  defaultThinkingLevel: z.enum([...THINKING_LEVEL_IDS, 'think']).optional(),
});

/**
 * Every field is optional, so an empty object fits the schema and then gets the two warnings of
 * validatePreferences. An updatedAt of 0 is accepted, unlike the creation time of a workspace.
 */
const UserPreferencesSchema = z.object({
  name: z.string().optional(),
  timezone: z.string().optional(),
  location: z
    .object({ city: z.string().optional(), region: z.string().optional(), country: z.string().optional() })
    .optional(),
  notes: z.string().optional(),
  uiLanguage: z.enum(SUPPORTED_LANGUAGE_CODES).optional(),
  updatedAt: z.int().min(0).optional(),
});

export function validateConfig(): ValidationResult {
  return validateFile(
    join(CONFIG_DIR, CONFIG_FILE),
    errorIssue(CONFIG_FILE, '', 'Config file does not exist', 'Run setup to create initial configuration'),
    (text) => validateJson(text, CONFIG_FILE, StoredConfigSchema, checkReferences),
    'Invalid JSON',
  );
}

/**
 * Holds the rules that span several fields, which the schema cannot express. Mistakes in the
 * active workspace and repeated slugs are errors; doubtful provider pairs and an unknown default
 * connection are warnings and leave the report valid.
 */
function checkReferences({
  workspaces,
  activeWorkspaceId,
  llmConnections,
  defaultLlmConnection,
}: z.infer<typeof StoredConfigSchema>): ValidationIssue[] {
  const issues: ValidationIssue[] = [];
  // A null or empty ID is passed over, and so is an empty workspace list. With the ID 'a', the
  // list [] raises nothing, while a list holding only 'b' gives an error.
  if (activeWorkspaceId && workspaces.length > 0 && !workspaces.some(({ id }) => id === activeWorkspaceId)) {
    issues.push(
      errorIssue(
        CONFIG_FILE,
        'activeWorkspaceId',
        `Active workspace ID '${activeWorkspaceId}' does not exist in workspaces array`,
        'Set activeWorkspaceId to an existing workspace ID or null',
      ),
    );
  }
  // Without a connection list the default connection is not checked either. An empty list does go
  // on, so a default set beside it gets the warning below.
  if (!llmConnections) return issues;

  // Filled by the loop and read again after it, when it holds the slugs of all connections.
  const slugs = new Set<string>();
  llmConnections.forEach(({ slug, providerType, authType }, i) => {
    // The first connection keeps the slug and each later one is reported: slugs 'a', 'b', 'a' give
    // one error, at llmConnections[2].slug. Testing must come before adding, or every connection
    // would count as its own duplicate.
    if (slugs.has(slug)) {
      issues.push(
        errorIssue(
          CONFIG_FILE,
          `llmConnections[${i}].slug`,
          `Duplicate connection slug '${slug}'`,
          'Each connection must have a unique slug',
        ),
      );
    }
    slugs.add(slug);
    if (!isValidProviderAuthCombination(providerType, authType)) {
      issues.push(
        warningIssue(
          CONFIG_FILE,
          `llmConnections[${i}]`,
          `Invalid provider/auth combination: providerType='${providerType}' with authType='${authType}'`,
          'Check supported auth types for this provider',
        ),
      );
    }
  });
  // Has to follow the loop, because the default may name the last connection in the list.
  if (defaultLlmConnection && !slugs.has(defaultLlmConnection)) {
    issues.push(
      warningIssue(
        CONFIG_FILE,
        'defaultLlmConnection',
        `Default LLM connection '${defaultLlmConnection}' does not exist in llmConnections array`,
        'Set defaultLlmConnection to an existing connection slug',
      ),
    );
  }
  return issues;
}

/**
 * Name and timezone are tested for being truthy, so an empty string counts as not set, just like a
 * missing key. These rules add warnings only, so they cannot make the report invalid.
 */
export function validatePreferences(): ValidationResult {
  return validateFile(
    join(CONFIG_DIR, PREFERENCES_FILE),
    warningIssue(PREFERENCES_FILE, '', 'Preferences file does not exist (using defaults)'),
    (text) =>
      validateJson(text, PREFERENCES_FILE, UserPreferencesSchema, ({ name, timezone }) => [
        ...(name
          ? []
          : [
              warningIssue(
                PREFERENCES_FILE,
                'name',
                'User name is not set',
                'Setting a name helps personalize agent responses',
              ),
            ]),
        ...(timezone
          ? []
          : [
              warningIssue(
                PREFERENCES_FILE,
                'timezone',
                'Timezone is not set',
                'Setting timezone helps with date/time formatting',
              ),
            ]),
      ]),
    'Invalid JSON',
  );
}
