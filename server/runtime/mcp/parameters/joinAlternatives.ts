import { isDeepStrictEqual } from 'node:util';
import { isRecord } from '../../../shared/isRecord.ts';
import { findTarget, type Schema } from './cleanSchema.ts';

/** A schema that leads to itself would have no end. */
const MAX_DEPTH = 20;

/** The parameters that a schema describes, in whatever way. */
interface Described {
  properties: Record<string, unknown>;
  required: string[];
  /** Which parameters have to come together, in words. */
  choices: string[];
}

/**
 * A schema that names all parameters itself. Providers refuse one whose parameters are described by alternatives, or
 * elsewhere; which of them belong together is then told in words. Null when it leads nowhere.
 */
export function joinAlternatives(schema: Schema): Schema | null {
  const {
    $ref,
    allOf,
    anyOf,
    oneOf,
    not: _not,
    enum: _enum,
    if: _if,
    then: _then,
    else: _else,
    ...own
  } = schema;
  if (!$ref && !allOf && !anyOf && !oneOf) return own;
  const described = describe(schema, schema, 0);
  if (!described) return null;
  const { properties, required, choices } = described;
  // It only knows the schema's own parameters.
  const { additionalProperties: _, ...rest } = own;
  const description = [own.description, ...choices].filter(Boolean).join('\n');
  return { ...rest, properties, required, ...(description && { description }) };
}

function describe(value: unknown, root: Schema, depth: number): Described | null {
  if (!isRecord(value) || depth > MAX_DEPTH) return null;
  const { $ref, allOf, anyOf, oneOf, properties, required } = value;
  const all = (list: unknown) =>
    (Array.isArray(list) ? list : []).map(branch => describe(branch, root, depth + 1));
  const parts = [
    {
      properties: isRecord(properties) ? properties : {},
      required: Array.isArray(required) ? required : [],
      choices: [],
    },
    ...($ref === undefined ? [] : [describe(findTarget($ref, root), root, depth + 1)]),
    ...all(allOf),
    ...[all(anyOf), all(oneOf)].filter(branches => branches.length > 0).map(chooseOne),
  ];
  if (parts.includes(null)) return null;
  const found = parts as Described[];
  return {
    properties: merge(found, 'allOf'),
    required: [...new Set(found.flatMap(part => part.required))],
    choices: found.flatMap(part => part.choices),
  };
}

/** What all branches demand is demanded; the rest is left to the model. */
function chooseOne(branches: (Described | null)[]): Described | null {
  const possible = branches.filter(branch => branch !== null);
  const [first] = possible;
  if (!first) return null;
  const sets = new Set(possible.map(({ required }) => required.join(', ')).filter(Boolean));
  return {
    properties: merge(possible, 'anyOf'),
    required: first.required.filter(name => possible.every(({ required }) => required.includes(name))),
    choices: [
      ...new Set(possible.flatMap(({ choices }) => choices)),
      ...(sets.size > 1 ? [`Give one of these sets of parameters: ${[...sets].join(' | ')}`] : []),
    ],
  };
}

function merge(parts: Described[], join: 'allOf' | 'anyOf'): Record<string, unknown> {
  const merged: Record<string, unknown> = {};
  for (const [name, schema] of parts.flatMap(({ properties }) => Object.entries(properties))) {
    const before = merged[name];
    merged[name] =
      before === undefined || isDeepStrictEqual(before, schema) ? schema : { [join]: [before, schema] };
  }
  return merged;
}
