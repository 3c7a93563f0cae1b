/*
 * Runs whole schemas through `readParameters` and compares the complete result, so joining,
 * cleaning and renaming are checked together. The table holds schemas whose names can all stay;
 * the tests after it cover renamed parameters and the null answer.
 */
import { expect, test } from 'vitest';
import { readParameters } from './index.ts';

const text = { type: 'string' };
const number = { type: 'number' };

// In the first row no parameter is required by both branches, so `required` stays at `project`,
// and the two differing schemas of `id` are kept under `anyOf`. In the last, `gone` is dropped
// from `required` because no property has that name.
test.each<[string, object, object]>([
  [
    'alternatives, of which one set is needed',
    {
      type: 'object',
      properties: { project: text },
      required: ['project'],
      additionalProperties: false,
      anyOf: [
        { properties: { id: number }, required: ['id'] },
        { properties: { id: text, name: text }, required: ['name'] },
      ],
    },
    {
      properties: { project: text, id: { anyOf: [number, text] }, name: text },
      required: ['project'],
      description: 'Give one of these sets of parameters: id | name',
    },
  ],
  [
    'parts that hold together',
    {
      allOf: [{ $ref: '#/definitions/Page' }, { properties: { q: text }, required: ['q'] }],
      definitions: { Page: { properties: { page: number }, required: ['page'] } },
    },
    {
      properties: { page: number, q: text },
      required: ['page', 'q'],
      definitions: { Page: { properties: { page: number }, required: ['page'] } },
    },
  ],
  [
    'lists that don’t say of what, or place by place',
    {
      properties: { ids: { type: 'array' }, point: { type: ['array', 'null'], items: [number, text] } },
    },
    {
      properties: {
        ids: { type: 'array', items: {} },
        point: { type: ['array', 'null'], items: { anyOf: [number, text] } },
      },
    },
  ],
  [
    'older and broken rules',
    {
      $schema: 'http://json-schema.org/draft-04/schema#',
      properties: {
        n: { type: 'number', minimum: 0, exclusiveMinimum: true, maximum: 9, exclusiveMaximum: false },
        x: { type: 'any', required: true, $ref: '#/nowhere', description: 'x' },
        all: true,
      },
      required: ['n', 'n', 'gone'],
    },
    {
      properties: {
        n: { type: 'number', minimum: 0, exclusiveMinimum: 0, maximum: 9 },
        x: { description: 'x' },
        all: {},
      },
      required: ['n'],
    },
  ],
])('brings %s into a form that providers take', (_, schema, expected) => {
  const parameters = readParameters(schema as Record<string, unknown>);
  // Rows leave out `type`, since `readParameters` sets it to `object` whatever came in.
  expect(parameters).toEqual({ schema: { type: 'object', ...expected }, ownNames: {} });
});

test('renames parameters whose names providers refuse', () => {
  // `$top` would become `_top`, which another parameter already has, so counting from 2 gives
  // `_top_2`. `\w` matches only ASCII here, so `名` becomes `_`.
  const schema = { properties: { $top: number, _top: text, 名: text }, required: ['$top', '名'] };
  expect(readParameters(schema)).toEqual({
    schema: {
      type: 'object',
      properties: { _top_2: number, _top: text, _: text },
      required: ['_top_2', '_'],
    },
    ownNames: { _top_2: '$top', _: '名' },
  });
});

test('says of a schema that leads nowhere, or has no end, that it can’t be used', () => {
  // Only references that start with `#` are looked up.
  expect(readParameters({ $ref: 'https://schemas.test/a.json' })).toBeNull();
  // `#` leads to the root itself, so `describe` calls itself until the depth passes 20, and that
  // null is handed up through each level.
  expect(readParameters({ $ref: '#' })).toBeNull();
});
