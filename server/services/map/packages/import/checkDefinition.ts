/*
 * Rebuilds a package's structure from unknown JSON, copying over the members it reads and leaving
 * others behind. checkDefinition first checks the outer lists and the kinds, then hands each part
 * to a reader function. The readers work through Member, which pairs a value with its path, so
 * that a failure deep inside can say where it happened. Any failure throws a Refusal, so a result
 * means that every part was read. Whether keys point at something that exists is left to
 * refuseDangling.
 */
import { isRecord } from '../../../../shared/isRecord.ts';
import type {
  ShellBusiness,
  ShellCapability,
  ShellDefinition,
  ShellField,
  ShellNode,
  ShellPipeline,
  ShellTable,
} from '../../../../shared/records/twinShell.ts';
import { Refusal } from '../../../../shared/refusal.ts';
import { readFieldSpec } from '../../tables/fields.ts';

/** The structure of a package from elsewhere, with nothing in it but what was checked. */
export interface CheckedDefinition
  extends Required<Pick<ShellDefinition, 'tables' | 'capabilities' | 'dataRefs' | 'links'>> {
  business: ShellBusiness;
}

/**
 * Returns never, so callers can use it where a value is expected, as in "find(...) ??
 * this.fail(name)".
 */
const refuse = (message: string, place?: string): never => {
  throw new Refusal(400, message, { code: 'INVALID_MAP_STRUCTURE', ...(place && { details: { place } }) });
};

const WORKERS = ['app', 'workflow', 'agent', 'hook'];
const SOURCES = ['kb', 'library'];

/** Refuses a structure in which anything isn't what it has to be. */
export function checkDefinition(definition: Record<string, unknown>): CheckedDefinition {
  // The defaults cover absent lists only. A null for tables, capabilities or dataRefs isn't
  // replaced and fails the array check below, and businesses has no default because exactly one is
  // required.
  const { businesses, tables = [], capabilities = [], dataRefs = [], links = [] } = definition;
  const lists = [businesses, tables, capabilities, dataRefs];
  if (!lists.every(Array.isArray) || (businesses as unknown[]).length !== 1) {
    refuse('壳定义缺少有效的业务结构');
  }
  // This comes before the detailed reading so that an unsupported kind gets its own message.
  // String() lets a value such as ['kb'] through here, but the readers below then ask for a real
  // string.
  const ofKinds = (list: unknown, kinds: string[]) =>
    (list as unknown[]).every(item => isRecord(item) && kinds.includes(String(item.kind)));
  if (!ofKinds(capabilities, WORKERS) || !ofKinds(dataRefs, SOURCES)) {
    refuse('壳定义包含不支持的能力或知识引用类型');
  }
  return {
    business: readBusiness(new Member('businesses.0', (businesses as unknown[])[0])),
    tables: new Member('tables', tables).each(readTable),
    capabilities: new Member('capabilities', capabilities).each(readCapability),
    dataRefs: new Member('dataRefs', dataRefs).each(ref => ({
      key: ref.text('key'),
      kind: ref.text('kind') as 'kb' | 'library',
      name: ref.text('name'),
    })),
    links: new Member('links', links).each(link => ({
      key: link.textOrNull('key') ?? undefined,
      fromNodeKey: link.text('fromNodeKey'),
      toNodeKey: link.text('toNodeKey'),
      label: link.textOrNull('label'),
    })),
  };
}

/** A value of the structure, which knows where it stands. */
class Member {
  readonly #place: string;
  readonly #value: unknown;

  /**
   * The place is a dotted path with list positions, such as "businesses.0.pipelines.1.name".
   */
  constructor(place: string, value: unknown) {
    this.#place = place;
    this.#value = value;
  }

  /**
   * Without a name the member itself is at fault, and filter drops the empty part, so that the
   * path doesn't end in a dot.
   */
  fail(name = ''): never {
    return refuse('壳定义缺少有效的业务结构', [this.#place, name].filter(Boolean).join('.'));
  }

  /** What is absent has no members. */
  get value(): Record<string, unknown> {
    // Null counts as absent too. A list or a plain value where members are expected is refused.
    const value = this.#value ?? {};
    return isRecord(value) ? value : this.fail();
  }

  member(name: string): Member {
    // Own members only, so that a name like "toString" reads as absent. An absent member still
    // gives a Member with its path; whether that is an error is up to the method that reads it.
    const value = Object.hasOwn(this.value, name) ? this.value[name] : undefined;
    return new Member(`${this.#place}.${name}`, value);
  }

  text(name: string): string {
    // Text of nothing but spaces is refused, but the value is returned untrimmed, so keys are
    // compared exactly as the package wrote them.
    const value = this.member(name).#value;
    return typeof value === 'string' && value.trim() ? value : this.fail(name);
  }

  textOrNull(name: string): string | null {
    // Absent and null both become null. An empty string stays as it is, and a number is refused.
    const value = this.member(name).#value ?? null;
    return value === null || typeof value === 'string' ? value : this.fail(name);
  }

  /** What is absent is an empty list. */
  each<Item>(read: (member: Member) => Item): Item[] {
    const list = this.#value ?? [];
    if (!Array.isArray(list)) return this.fail();
    // Each item's position joins the path: the third item of "tables" is read as "tables.2".
    return list.map((value, index) => read(new Member(`${this.#place}.${index}`, value)));
  }

  oneOf<Value extends string>(name: string, values: readonly Value[]): Value {
    // Returns the entry of the list, not the given value, which is what gives the result its
    // narrow type.
    return values.find(value => value === this.member(name).#value) ?? this.fail(name);
  }

  entries(): [name: string, member: Member][] {
    return Object.keys(this.value).map(name => [name, this.member(name)]);
  }

  texts(name: string): Record<string, string> {
    const member = this.member(name);
    // Every member has to be text that isn't blank; a single number among them refuses the whole
    // package.
    return Object.fromEntries(member.entries().map(([key]) => [key, member.text(key)]));
  }
}

const readBusiness = (member: Member): ShellBusiness => ({
  ...described(member),
  color: member.textOrNull('color'),
  pipelines: member.member('pipelines').each(readPipeline),
});

const described = (member: Member) => ({
  key: member.text('key'),
  name: member.text('name'),
  description: member.textOrNull('description'),
});

const readPipeline = (member: Member): ShellPipeline => ({
  ...described(member),
  nodes: member.member('nodes').each(readNode),
});

function readNode(member: Member): ShellNode {
  const mode = member.textOrNull('executionMode');
  // Either no mode or "manual" is taken. Any other mode from a package is refused and not dropped.
  if (mode !== null && mode !== 'manual') member.fail('executionMode');
  const contract = member.member('contract');
  const entry = (item: Member) => {
    // An absent, null or empty state leaves the property out altogether.
    const state = item.textOrNull('state');
    return { tableKey: item.text('tableKey'), ...(state && { state }) };
  };
  const knowledge = member.member('knowledge').each(item => ({
    dataRefKey: item.text('dataRefKey'),
    mode: item.oneOf('mode', ['required', 'on_demand']),
    query: item.textOrNull('query'),
  }));
  // A node may name a data reference once. The set drops repeats, so three entries with two
  // distinct keys give 2 < 3 and fail.
  if (new Set(knowledge.map(({ dataRefKey }) => dataRefKey)).size < knowledge.length)
    member.fail('knowledge');
  return {
    ...described(member),
    executionMode: mode as ShellNode['executionMode'],
    contract: {
      consumes: contract.member('consumes').each(entry),
      produces: contract.member('produces').each(item => ({ tableKey: item.text('tableKey') })),
      dismissed: contract.member('dismissed').each(item => ({
        kind: item.oneOf('kind', ['consumes', 'produces']),
        ...entry(item),
      })),
    },
    knowledge,
  };
}

function readTable(member: Member): ShellTable {
  const key = member.text('key');
  const nodeKey = member.textOrNull('nodeKey');
  return {
    key,
    businessKey: member.text('businessKey'),
    name: member.text('name'),
    icon: member.textOrNull('icon'),
    ...(nodeKey && { nodeKey }),
    fields: member.member('fields').each(field => readField(field, key)),
  };
}

/** By the rules for fields that a user makes. Whether the table that one names is there, is seen with all others. */
function readField(member: Member, tableKey: string): ShellField {
  const key = member.text('key');
  // The package names the other table by key, and readFieldSpec expects it as refTableId. The key
  // goes in under that name and comes back as ref_table_id, to be stored as refTableKey again.
  const refTableId = member.textOrNull('refTableKey');
  try {
    const { name, type, options, ref_table_id, required } = readFieldSpec(
      { ...member.value, refTableId },
      tableKey,
      () => true,
    );
    return { key, name, type, options, refTableKey: ref_table_id, required };
  } catch {
    // Whatever readFieldSpec objects to becomes the one structure refusal, with the path of this
    // field.
    return member.fail();
  }
}

function readCapability(member: Member): ShellCapability {
  // Of a capability's config only "tables" is kept. The filter comes before the mappings are read,
  // so other settings are dropped unread and can't cause a refusal. A table with just an
  // inputMapping gets an empty outputMapping, and without any tables the config is left out.
  const tables = member
    .member('config')
    .entries()
    .filter(([name]) => name === 'tables')
    .flatMap(([, mappings]) => mappings.entries())
    .map(([tableKey, mapping]) => [
      tableKey,
      { inputMapping: mapping.texts('inputMapping'), outputMapping: mapping.texts('outputMapping') },
    ]);
  return {
    key: member.text('key'),
    kind: member.oneOf('kind', ['app', 'workflow', 'agent', 'hook']),
    name: member.text('name'),
    nodeKey: member.text('nodeKey'),
    ...(tables.length > 0 && { config: { tables: Object.fromEntries(tables) } }),
  };
}
