/*
 * Checks the configuration of sources, either as a parsed value, as JSON text or as a folder in a
 * workspace. All three routes end in the same schema, which ties the declared type of a source to
 * the block that describes it. The folder route first makes sure that the folder exists and that
 * the JSON can be parsed, and adds a warning if there is no guide. The workspace check applies the
 * folder route to the source folders one by one.
 */
import { existsSync } from 'node:fs';
import { z } from 'zod';
import { EntityColorSchema } from '../../colors/schema.ts';
import { isReservedSourceSlug, isSafeSlugSegment } from '../../utils/slug.ts';
import { getWorkspaceSourcesPath } from '../../workspaces/paths.ts';
import { joinQuenlowManagedPath } from '../paths.ts';
import type { ValidationResult } from '../validation-types.ts';
import {
  errorIssue,
  mergeReports,
  reportOf,
  validateFile,
  validateFolders,
  validateJson,
  validateValue,
  warningIssue,
} from './report.ts';

/**
 * Zod schemas are immutable, so these three can be shared by many fields. Optional means that a
 * key may be absent; an explicit null in the JSON is still rejected.
 */
const Texts = z.array(z.string()).optional();
const TextMap = z.record(z.string(), z.string()).optional();
const Text = z.string().optional();

/**
 * Which fields are required depends on the transport. With "stdio" a non-empty command is enough;
 * with "http", "sse" or no transport at all, both url and authType must be there. So { url,
 * authType: "none" } passes without a transport, while { transport: "stdio", url } fails for want
 * of a command.
 */
const McpSourceSchema = z
  .object({
    transport: z.enum(['http', 'sse', 'stdio']).optional(),
    url: z.url().optional(),
    authType: z.enum(['oauth', 'bearer', 'none']).optional(),
    clientId: Text,
    command: Text,
    args: Texts,
    env: TextMap,
    headers: TextMap,
    /** Headers whose values lie in the credential store. */
    headerNames: Texts,
  })
  .refine(
    ({ transport, command, url, authType }) => (transport === 'stdio' ? command : url && authType),
    'MCP config requires either (url + authType) for HTTP/SSE or (command) for stdio transport',
  );

/**
 * Only baseUrl and authType are required. The fields for particular services are checked one by
 * one and not against authType, so "oauth" without an oauth block passes here.
 */
const ApiSourceSchema = z.object({
  baseUrl: z.url(),
  authType: z.enum(['bearer', 'header', 'query', 'basic', 'oauth', 'none']),
  headerName: Text,
  headerNames: Texts,
  queryParam: Text,
  authScheme: Text,
  defaultHeaders: TextMap,
  testEndpoint: z
    .object({
      method: z.enum(['GET', 'POST']),
      path: z.string(),
      body: z.record(z.string(), z.unknown()).optional(),
      headers: TextMap,
    })
    .optional(),
  googleService: z.enum(['gmail', 'calendar', 'drive', 'docs', 'sheets', 'youtube', 'searchconsole']).optional(),
  googleScopes: Texts,
  googleOAuthClientType: z.enum(['desktop', 'web']).optional(),
  googleOAuthClientId: Text,
  googleOAuthClientSecret: Text,
  slackService: z.enum(['messaging', 'channels', 'users', 'files', 'full']).optional(),
  slackUserScopes: Texts,
  microsoftService: z.enum(['outlook', 'microsoft-calendar', 'onedrive', 'teams', 'sharepoint']).optional(),
  microsoftScopes: Texts,
  microsoftAuthorityTenant: z.enum(['common', 'organizations', 'consumers']).optional(),
  oauth: z
    .object({
      authorizationUrl: z.url(),
      tokenUrl: z.url(),
      clientId: z.string().min(1),
      clientSecret: Text,
      scopes: Texts,
      audience: Text,
      extraParams: TextMap,
    })
    .optional(),
});

/**
 * The last refinement uses the value of type as a key: type "api" needs an api block, and an mcp
 * block does not make up for it. A block of another type may be present, but it must still fit its
 * own schema. Keys that are not declared here pass without a report.
 */
const SourceConfigSchema = z
  .object({
    id: z.string().min(1),
    name: z.string().min(1),
    slug: z
      .string()
      .regex(/^[a-z0-9-]+$/, 'Slug must be lowercase alphanumeric with hyphens')
      .refine((slug) => !isReservedSourceSlug(slug), 'Slug is reserved by the application'),
    enabled: z.boolean(),
    provider: z.string().min(1),
    type: z.enum(['mcp', 'api', 'local']),
    mcp: McpSourceSchema.optional(),
    api: ApiSourceSchema.optional(),
    local: z.object({ path: z.string().min(1), format: Text }).optional(),
    brand: z.object({ color: EntityColorSchema.optional() }).optional(),
    isAuthenticated: z.boolean().optional(),
    lastTestedAt: z.int().min(0).optional(),
    createdAt: z.int().min(0).optional(),
    updatedAt: z.int().min(0).optional(),
  })
  .refine((source) => source[source.type], 'Config must include type-specific configuration (mcp, api, or local)');

/**
 * Takes a value that is already parsed; validateSourceConfigContent is the counterpart for raw
 * text.
 */
export function validateSourceConfig(config: unknown): ValidationResult {
  return validateValue(config, 'config.json', SourceConfigSchema);
}

export function validateSourceConfigContent(text: string): ValidationResult {
  return validateJson(text, 'config.json', SourceConfigSchema);
}

export function validateSource(workspaceRootPath: string, slug: string): ValidationResult {
  const file = `sources/${slug}/config.json`;
  const sources = getWorkspaceSourcesPath(workspaceRootPath);
  // The slug is tested first, so that no path is built from one that is not a plain folder name.
  if (!isSafeSlugSegment(slug) || !existsSync(joinQuenlowManagedPath(sources, slug))) {
    return reportOf([errorIssue(file, '', `Source folder '${slug}' does not exist`)]);
  }
  const suggestion = 'Create a config.json file in the source folder';
  return validateFile(
    joinQuenlowManagedPath(sources, slug, 'config.json'),
    errorIssue(file, '', 'config.json not found', suggestion),
    (text) => {
      // This pass accepts any JSON value and serves only to find syntax errors, which are then
      // reported under the path of this source. Issues from the schema come from the next call and
      // carry the plain name "config.json".
      const syntax = validateJson(text, file, z.unknown());
      if (!syntax.valid) return syntax;
      const report = validateSourceConfigContent(text);
      const hasGuide = existsSync(joinQuenlowManagedPath(sources, slug, 'guide.md'));
      const missingGuide = warningIssue(
        `sources/${slug}/guide.md`,
        '',
        'guide.md not found (recommended for usage guidelines)',
      );
      // The guide is looked for only once the JSON parses, and its absence is added to the report
      // on the configuration instead of replacing it.
      return hasGuide ? report : mergeReports([report, reportOf([missingGuide])]);
    },
    'Invalid JSON',
  );
}

export function validateAllSources(workspaceRootPath: string): ValidationResult {
  return validateFolders(
    getWorkspaceSourcesPath(workspaceRootPath),
    'sources/',
    { missing: 'Sources directory does not exist (no sources configured)', empty: 'No sources configured' },
    (slug) => validateSource(workspaceRootPath, slug),
  );
}
