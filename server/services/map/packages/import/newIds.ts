/*
 * Turns the keys a package uses for nodes, tables, data references and fields into ids for this
 * workbench, and rewrites the stored JSON to match. One NewIds has to serve a whole import:
 * contractJson and mappingsJson both ask it for table ids, and they agree only because the same
 * instance gives the same answer twice. The order of calls doesn't matter, as an id is made when
 * its key is first asked for.
 */
import { randomUUID } from 'node:crypto';
import type { ShellCapability, ShellNode, ShellTable } from '../../../../shared/records/twinShell.ts';

/** The new ids of what a package names by keys. */
export class NewIds {
  /**
   * The kind is part of the name, so a node "a" and a table "a" get different ids.
   */
  readonly #ids = new Map<string, string>();

  node = (key: string): string => this.#of('node', key);
  table = (key: string): string => this.#of('table', key);
  dataRef = (key: string): string => this.#of('dataRef', key);
  /**
   * Field keys count per table: "state" in two tables gives two ids.
   */
  field = (tableKey: string, key: string): string => this.#of(`field of ${tableKey}`, key);

  #of(kind: string, key: string): string {
    const name = `${kind} ${key}`;
    const id = this.#ids.get(name) ?? randomUUID();
    this.#ids.set(name, id);
    return id;
  }
}

/** The contract of a node as it is stored here. */
export function contractJson({ contract }: ShellNode, ids: NewIds): string {
  // { tableKey: 'orders', state: 'done' } becomes { state: 'done', tableId: <new id> }; whatever
  // else an entry holds is kept.
  const withId = <Entry extends { tableKey: string }>({ tableKey, ...entry }: Entry) => ({
    ...entry,
    tableId: ids.table(tableKey),
  });
  const { consumes, produces, dismissed } = contract;
  return JSON.stringify({
    consumes: consumes.map(withId),
    produces: produces.map(withId),
    dismissed: dismissed.map(withId),
  });
}

/** How something works on tables, as it is stored here; null for what doesn't. What the package lacks is left out. */
export function mappingsJson({ config }: ShellCapability, tables: ShellTable[], ids: NewIds): string | null {
  const mappings = tables.flatMap(({ key: tableKey, fields }) => {
    // Only own properties count, so a table key such as "constructor" doesn't find something
    // inherited.
    const mapping = config && Object.hasOwn(config.tables, tableKey) ? config.tables[tableKey] : undefined;
    if (!mapping) return [];
    const known = new Set(fields.map(({ key }) => key));
    // Inputs name the field on the right, outputs on the left, so one filter looks at the value
    // and the other at the key. With only "state" known, { a: 'state', b: 'gone' } keeps just a.
    const inputs = Object.entries(mapping.inputMapping).filter(([, key]) => known.has(key));
    const outputs = Object.entries(mapping.outputMapping).filter(([key]) => known.has(key));
    const inputMapping = Object.fromEntries(inputs.map(([input, key]) => [input, ids.field(tableKey, key)]));
    const outputMapping = Object.fromEntries(
      outputs.map(([key, output]) => [ids.field(tableKey, key), output]),
    );
    // flatMap flattens one level, so the pair needs a second array around it to reach
    // Object.fromEntries whole.
    return [[ids.table(tableKey), { inputMapping, outputMapping }]];
  });
  return mappings.length > 0 ? JSON.stringify({ tables: Object.fromEntries(mappings) }) : null;
}
