import { expect, test } from 'vitest';
import { migrateColorValue } from './migrate.ts';
import { EntityColorSchema } from './schema.ts';

test.each([
  'accent',
  'foreground/0',
  'foreground/100',
  'info/007',
  { light: '#abc' },
  { light: '#EF4444', dark: 'oklch(0.7 0.15 20 / 50%)' },
  { light: 'rgba(1, 2, 3, 0.5)', dark: 'hsl(10, 20%, 30%)' },
])('%j is a colour', (color) => {
  expect(EntityColorSchema.safeParse(color).error?.issues).toBeUndefined();
});

test.each<[unknown, ...string[]]>([
  ['foreground/101', 'Invalid color "foreground/101"'],
  ['foreground/', 'Invalid color "foreground/"'],
  ['foreground/50.5', 'Invalid color'],
  ['Accent', 'Invalid color'],
  ['purple', 'Invalid color "purple". System colors: accent, info, success, destructive, foreground (with'],
  ['#3B82F6', 'Invalid color'],
  [{ light: '#abcd' }, 'Invalid "light" color "#abcd"'],
  [{ light: 'rgb(1 2 3)', dark: 'hsl(10deg, 20%, 30%)' }, 'Invalid "light"', 'Invalid "dark"'],
  [{ light: '#EF4444', dark: 5 }, 'Invalid "dark" color "5"'],
  [{ light: 1, dark: 'x' }, 'Custom color object requires a "light" field'],
  [[], 'Invalid color value (got object)'],
  [null, 'Invalid color value (got object)'],
  [7, 'Invalid color value (got number)'],
])('%j is none', (color, ...messages) => {
  const issues = EntityColorSchema.safeParse(color).error?.issues ?? [];
  expect(issues.map((issue) => issue.message)).toEqual(messages.map((message) => expect.stringContaining(message)));
});

test.each([
  ['text-warning', 'info'],
  ['text-foreground/70', 'foreground/70'],
  ['text-foreground/150', 'foreground/100'],
  ['text-foreground/05', 'foreground/5'],
  ['#3B82F6', { light: '#3B82F6' }],
  ['#3B82F680', { light: '#3B82F680' }],
  ['#abc', undefined],
  ['accent', undefined],
  ['text-purple', undefined],
  [{ light: 'text-accent' }, undefined],
  [undefined, undefined],
])('an old %j becomes %j', (old, migrated) => {
  expect(migrateColorValue(old)?.migrated).toEqual(migrated);
});
