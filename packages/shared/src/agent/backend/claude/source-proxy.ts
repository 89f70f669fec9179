import { createSdkMcpServer, type McpSdkServerConfigWithInstance, tool } from '@anthropic-ai/claude-agent-sdk';
import { z } from 'zod';
import type { McpClientPool, SourceTool } from '../../../ports/sources.ts';
import { isRecord } from '../../../utils/records.ts';
import { isReservedSourceSlug } from '../../../utils/slug.ts';
import { proxyToolName } from '../../mcp-tool-names.ts';

type Shape = Record<string, z.ZodType>;

/** Deeper parts of a schema accept anything: the source checks its arguments itself. */
const MAX_SCHEMA_DEPTH = 5;

/** Shown on the call's card, and the guide for what to keep of a result that is too large. */
const intentField = z.string().describe('REQUIRED: What you are trying to accomplish with this call (1-2 sentences)');

/**
 * The connections to a session's sources live in this process. The agent reaches each through a tool server of its own,
 * keyed by the source's slug.
 */
export function createSourceProxyServers(
  pool: Pick<McpClientPool, 'getConnectedSlugs' | 'getTools' | 'callTool'>,
): Record<string, McpSdkServerConfigWithInstance> {
  const servers: Record<string, McpSdkServerConfigWithInstance> = {};
  for (const slug of pool.getConnectedSlugs()) {
    const tools = pool.getTools(slug);
    if (tools.length === 0 || isReservedSourceSlug(slug)) continue;
    servers[slug] = createSdkMcpServer({
      name: `source-proxy-${slug}`,
      version: '1.0.0',
      tools: tools.map((sourceTool) => createProxyTool(pool, slug, sourceTool)),
    });
  }
  return servers;
}

function createProxyTool(pool: Pick<McpClientPool, 'callTool'>, slug: string, sourceTool: SourceTool) {
  const { name, description, inputSchema } = sourceTool;
  const poolName = proxyToolName(slug, name);
  const shape: Shape = { ...jsonSchemaToShape(inputSchema ?? {}), _intent: intentField };
  return tool(name, description ?? `Tool from ${slug}`, shape, async ({ _intent: intent, ...args }) => {
    const result = await pool.callTool(poolName, args, typeof intent === 'string' ? { intent } : undefined);
    return { content: [{ type: 'text' as const, text: result.content }], ...(result.isError && { isError: true }) };
  });
}

export function jsonSchemaToShape(schema: Record<string, unknown>, depth = 0): Shape {
  const required = Array.isArray(schema.required) ? schema.required : [];
  const properties = isRecord(schema.properties) ? schema.properties : {};
  return Object.fromEntries(
    Object.entries(properties).map(([name, property]) => {
      const type = jsonPropToSchemaType(property, depth);
      return [name, required.includes(name) ? type : type.optional()];
    }),
  );
}

function jsonPropToSchemaType(property: unknown, depth = 0): z.ZodType {
  if (!isRecord(property) || depth >= MAX_SCHEMA_DEPTH) return z.any();
  const type = convertProperty(property, depth);
  return typeof property.description === 'string' ? type.describe(property.description) : type;
}

function convertProperty(property: Record<string, unknown>, depth: number): z.ZodType {
  const { enum: values, items, properties } = property;
  if (isFilledList(values)) return values.every(isLiteral) ? z.literal(values) : z.any();

  const members = property.oneOf ?? property.anyOf;
  if (isFilledList(members)) return z.union(members.map((member) => jsonPropToSchemaType(member, depth + 1)));
  if (isFilledList(property.allOf)) return convertAllOf(property.allOf, depth);

  switch (property.type) {
    case 'string':
      return z.string();
    case 'number':
    case 'integer':
      return z.number();
    case 'boolean':
      return z.boolean();
    case 'array':
      return z.array(items ? jsonPropToSchemaType(items, depth + 1) : z.any());
    case 'object': {
      if (!isRecord(properties)) return z.record(z.string(), z.any());
      const shape = jsonSchemaToShape(property, depth + 1);
      return property.additionalProperties === false ? z.object(shape) : z.looseObject(shape);
    }
    default:
      return z.any();
  }
}

function convertAllOf(members: unknown[], depth: number): z.ZodType {
  const schemas = members.filter(isRecord);
  const properties = Object.assign({}, ...schemas.map((schema) => schema.properties));
  if (Object.keys(properties).length === 0) return jsonPropToSchemaType(members[0], depth + 1);
  const required = schemas.flatMap((schema) => (Array.isArray(schema.required) ? schema.required : []));
  return convertProperty({ type: 'object', properties, required }, depth);
}

function isLiteral(value: unknown): value is string | number | boolean | null {
  return value === null || ['string', 'number', 'boolean'].includes(typeof value);
}

function isFilledList(value: unknown): value is unknown[] {
  return Array.isArray(value) && value.length > 0;
}
