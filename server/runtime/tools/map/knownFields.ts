import type { BusinessTable } from '../../../shared/records/tables.ts';

type Table = Pick<BusinessTable, 'fields'> | null;

/** Fields are named by ids, and states as the user has written them: a refusal says which there are. */
export async function namingFields<Result>(
  table: Table,
  work: () => Result | Promise<Result>,
): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    const { message } = error as Error;
    if (
      !table ||
      !/^unknown (filter )?field: |value not in options: |^select field not found|^claim states/.test(message)
    )
      throw error;
    const fields = table.fields.map(({ id, name, options }) => {
      const states = options ? `: ${options.map(({ value }) => value).join(' | ')}` : '';
      return `${id} (${name}${states})`;
    });
    throw new Error(`${message}. Its fields by id: ${fields.join(', ')}`, { cause: error });
  }
}

/** A further sentence for whoever has looked for rows in states that there aren't. */
export function describeUnknownStates(table: Table, filters: Record<string, unknown> = {}): string {
  const notes = (table?.fields ?? []).flatMap(({ id, name, options }) => {
    const wanted = filters[id];
    const states = options?.map(({ value }) => value);
    if (!states || !wanted || states.includes(String(wanted))) return [];
    return ` "${name}" has no option "${wanted}". It has: ${states.join(', ')}.`;
  });
  return notes.join('');
}
