import type {
  BusinessTable,
  FieldType,
  SavedField,
  SelectOption,
  TableField,
} from '../../../../server/shared/records/tables.ts';

/** A table as its form holds it. */
export interface TableDraft {
  name: string;
  fields: FieldDraft[];
}

export interface FieldDraft {
  key: string;
  name: string;
  type: FieldType;
  options: StateDraft[];
  /** Empty while no table is chosen. */
  refTableId: string;
  required: boolean;
  /** Missing for a new field. */
  id?: string;
}

export interface StateDraft {
  key: string;
  value: string;
  meaning: string;
  branch: boolean;
  terminal: boolean;
  /** The name under which rows are in this state; missing for a new one. */
  stored?: string;
}

export const newField = (): FieldDraft => ({
  key: crypto.randomUUID(),
  name: '',
  type: 'text',
  options: [],
  refTableId: '',
  required: false,
});

export const newState = (): StateDraft => ({
  key: crypto.randomUUID(),
  value: '',
  meaning: '',
  branch: false,
  terminal: false,
});

export const draftOf = (table?: BusinessTable | null): TableDraft =>
  table
    ? { name: table.name, fields: table.fields.map(draftOfField) }
    : { name: '', fields: [{ ...newField(), key: 'first' }] };

const draftOfField = ({ id, name, type, options, ref_table_id, required }: TableField): FieldDraft => ({
  key: id,
  name,
  type,
  options: (options ?? []).map(draftOfState),
  refTableId: ref_table_id ?? '',
  required,
  id,
});

const draftOfState = ({ value, meaning = '', branch, terminal }: SelectOption): StateDraft => ({
  key: `stored ${value}`,
  value,
  meaning,
  branch: Boolean(branch),
  terminal: Boolean(terminal),
  stored: value,
});

/** What the backend is told of a field. */
export function specOf({ id, name, type, options, refTableId, required }: FieldDraft): SavedField {
  const states = options.filter(({ value }) => value.trim());
  const renamed = states.filter(({ stored, value }) => stored && stored !== value.trim());
  return {
    ...(id && { id }),
    name: name.trim(),
    type,
    ...(type === 'select' && { options: states.map(optionOf) }),
    ...(type === 'relation' && { refTableId }),
    required,
    ...(renamed.length > 0 && {
      renamedOptions: Object.fromEntries(renamed.map(({ stored, value }) => [stored, value.trim()])),
    }),
  };
}

const optionOf = ({ value, meaning, branch, terminal }: StateDraft): SelectOption => ({
  value: value.trim(),
  ...(meaning.trim() && { meaning: meaning.trim() }),
  ...(branch && { branch }),
  ...(terminal && { terminal }),
});

export const isSame = (one: unknown, other: unknown): boolean =>
  JSON.stringify(one) === JSON.stringify(other);

/** Takes over what others have changed in the table since `before`, but for what the user has changed. */
export function takeOver(mine: TableDraft, before: TableDraft, now: TableDraft): TableDraft {
  return {
    name: mine.name === before.name ? now.name : mine.name,
    fields: takeOverList(mine.fields, before.fields, now.fields, (own, old, fresh) => ({
      ...own,
      name: own.name === old.name ? fresh.name : own.name,
      required: own.required === old.required ? fresh.required : own.required,
      options: takeOverList(own.options, old.options, fresh.options, (state, was, is) =>
        isSame(state, was) ? is : state,
      ),
    })),
  };
}

/**
 * What others have added stands where they have put it, as the order of states is the way of a row, and what is gone goes.
 * Their order holds unless the user has changed it.
 */
function takeOverList<Item extends { key: string }>(
  mine: Item[],
  before: Item[],
  now: Item[],
  takeOverItem: (own: Item, old: Item, fresh: Item) => Item,
): Item[] {
  if (isSame(mine, before)) return now;
  const find = (items: Item[], { key }: Item) => items.find(item => item.key === key);
  const kept = mine.flatMap(own => {
    const old = find(before, own);
    if (!old) return own;
    const fresh = find(now, own);
    return fresh ? takeOverItem(own, old, fresh) : [];
  });
  const keysOf = (items: Item[]) => items.map(({ key }) => key);
  const isMoved = !isSame(
    keysOf(mine.filter(own => find(before, own))),
    keysOf(before.filter(old => find(mine, old))),
  );
  const theirOrder = now.flatMap(fresh => find(kept, fresh) ?? []).values();
  const list = isMoved ? kept : kept.map(item => (find(before, item) ? theirOrder.next().value! : item));
  for (const [at, fresh] of now.entries()) {
    if (find(before, fresh)) continue;
    const previous = now.slice(0, at).findLast(item => find(list, item));
    list.splice(previous ? list.findIndex(({ key }) => key === previous.key) + 1 : 0, 0, fresh);
  }
  return list;
}
