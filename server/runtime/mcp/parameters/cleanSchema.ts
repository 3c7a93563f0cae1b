import { isRecord } from '../../../shared/isRecord.ts';

export type Schema = Record<string, unknown>;

const TYPES = ['string', 'number', 'integer', 'boolean', 'object', 'array', 'null'];

/** What becomes of the members of a schema; undefined leaves one out. All others stay as they are. */
const MEMBERS: Record<string, (value: unknown, root: Schema, schema: Schema) => unknown> = {
  // It says which edition of the rules the server knows, and providers know one.
  $schema: () => undefined,
  // References would start from there.
  $id: () => undefined,
  $ref: (target, root) => (findTarget(target, root) ? target : undefined),
  type: readType,
  properties: cleanEach,
  patternProperties: cleanEach,
  $defs: cleanEach,
  definitions: cleanEach,
  anyOf: cleanList,
  oneOf: cleanList,
  allOf: cleanList,
  items: (items, root) => {
    if (!Array.isArray(items)) return cleanSchema(items, root);
    // One schema for each place of a list is an older form.
    return items.length > 0 ? { anyOf: cleanList(items, root) } : {};
  },
  additionalProperties: (others, root) => (typeof others === 'boolean' ? others : cleanSchema(others, root)),
  required: names =>
    Array.isArray(names) ? [...new Set(names.filter(name => typeof name === 'string'))] : undefined,
  enum: values => (Array.isArray(values) && values.length > 0 ? values : undefined),
  // In an older form they say whether the limit itself is allowed.
  exclusiveMinimum: (limit, _, { minimum }) =>
    typeof limit === 'number' ? limit : limit ? minimum : undefined,
  exclusiveMaximum: (limit, _, { maximum }) =>
    typeof limit === 'number' ? limit : limit ? maximum : undefined,
};

/** A schema as today's rules have it: one fault, however deep, makes a provider refuse all that the agent sends. */
export function cleanSchema(value: unknown, root: Schema): Schema {
  // `true` stands for anything, which not every provider knows.
  if (!isRecord(value)) return {};
  const clean: Schema = {};
  for (const [name, member] of Object.entries(value)) {
    const kept = Object.hasOwn(MEMBERS, name) ? MEMBERS[name]!(member, root, value) : member;
    if (kept !== undefined) clean[name] = kept;
  }
  if ([clean.type].flat().includes('array')) clean.items ??= {};
  return clean;
}

/** What a reference such as `#/$defs/Address` leads to, if it is in the same schema. */
export function findTarget(reference: unknown, root: Schema): Schema | null {
  if (typeof reference !== 'string' || !reference.startsWith('#')) return null;
  let target: unknown = root;
  for (const step of reference.split('/').slice(1)) {
    const name = decodeURIComponent(step).replaceAll('~1', '/').replaceAll('~0', '~');
    target = isRecord(target) || Array.isArray(target) ? (target as Schema)[name] : null;
  }
  return isRecord(target) ? target : null;
}

function readType(type: unknown): unknown {
  if (!Array.isArray(type)) return TYPES.includes(type as string) ? type : undefined;
  const known = type.filter(name => TYPES.includes(name));
  return known.length > 0 ? known : undefined;
}

function cleanEach(schemas: unknown, root: Schema): Schema | undefined {
  if (!isRecord(schemas)) return undefined;
  return Object.fromEntries(
    Object.entries(schemas).map(([name, schema]) => [name, cleanSchema(schema, root)]),
  );
}

function cleanList(schemas: unknown, root: Schema): Schema[] | undefined {
  return Array.isArray(schemas) && schemas.length > 0
    ? schemas.map(schema => cleanSchema(schema, root))
    : undefined;
}
