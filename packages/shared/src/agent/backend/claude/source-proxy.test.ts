/*
 * Checks how JSON schemas of source tools become Zod shapes, and which sources get a proxy server.
 * Schemas are judged by the values they accept, refuse or strip, servers by the keys that remain.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import { createSourceProxyServers, jsonSchemaToShape } from './source-proxy.ts';

// Some rows pin a looser check than the schema states: `integer` takes 1.5, and the type list of
// string and null takes 1.
test.each<[name: string, schema: object, accepted: unknown[], refused: unknown[]]>([
  ['text', { type: 'string' }, ['a'], [1]],
  ['whole numbers as numbers', { type: 'integer' }, [1.5], ['1']],
  ['an enumeration', { enum: ['a', 2, null] }, ['a', 2, null], ['b']],
  ['an enumeration of records', { enum: [{ a: 1 }] }, [{ a: 1 }], []],
  ['a union', { anyOf: [{ type: 'string' }, { type: 'boolean' }] }, ['a', true], [1]],
  ['a list', { type: 'array', items: { type: 'string' } }, [['a']], [[1], 'a']],
  ['a list of types', { type: ['string', 'null'] }, ['a', null, 1], []],
  ['a map', { type: 'object' }, [{ a: 1 }], ['a']],
  [
    'joined schemas',
    {
      allOf: [
        { properties: { a: { type: 'string' } }, required: ['a'] },
        { properties: { b: { type: 'number' } }, required: ['b'] },
      ],
    },
    [{ a: 'x', b: 1 }],
    [{ a: 'x' }, { b: 1 }],
  ],
])('converts %s', (_name, schema, accepted, refused) => {
  // The schema sits under one required field because the function converts an object's properties,
  // not a bare type.
  const type = z.object(jsonSchemaToShape({ properties: { value: schema }, required: ['value'] }));
  const accepts = (value: unknown) => type.safeParse({ value }).success;
  expect([accepted.map(accepts), refused.map(accepts)]).toEqual([accepted.map(() => true), refused.map(() => false)]);
});

test('undeclared fields are dropped only where the source says so', () => {
  const inner = { type: 'object', properties: { a: { type: 'string' } } };
  const shape = jsonSchemaToShape({ properties: { open: inner, closed: { ...inner, additionalProperties: false } } });
  const value = { a: 'x', b: 1 };
  // A closed object loses `b` without being refused. Neither field is listed as required, so the
  // empty object parses too.
  expect(z.object(shape).parse({ open: value, closed: value })).toEqual({ open: value, closed: { a: 'x' } });
  expect(z.object(shape).parse({})).toEqual({});
});

test('a source gets no server without tools, or when they would pass for tools of the session', () => {
  const servers = createSourceProxyServers({
    // Tool names take the form mcp__server__tool, so `session__x` would begin with mcp__session__
    // like the session's own tools. `session_notes` has a single underscore there and stays
    // distinct.
    getConnectedSlugs: () => ['a', 'b', 'session', 'session_', 'session__x', 'Session._x', 'session_notes'],
    getTools: (slug) => (slug === 'b' ? [] : [{ name: 'browser_tool' }]),
    callTool: async () => ({ content: '', isError: false }),
  });
  expect(Object.keys(servers)).toEqual(['a', 'session_notes']);
});
