/*
 * Deletes a table through the backend and turns a refusal because of remaining uses into one
 * translated sentence. The references that come with the failed request are grouped by kind,
 * worded and joined, and thrown as a new error for the caller to show.
 */
import type { TableReferences } from '../../../server/shared/records/tables.ts';
import { api, RequestError } from '../../shared/api/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { joinList } from '../../shared/text.ts';

/** Fails with what names the table, in the user's language, as that has to go first. */
export async function deleteTable(id: string): Promise<void> {
  try {
    await api.deleteMapTable(id);
  } catch (error) {
    // Any other failure leaves this falsy and keeps its own message.
    const refs = error instanceof RequestError && error.data?.refs;
    throw new Error(refs ? t('table.inUse', { uses: describe(refs) }) : (error as Error).message);
  }
}

function describe({ contracts, relationFields, hooks }: TableReferences): string {
  // A node with two contracts on the table is named once.
  const list = (names: string[]) => joinList([...new Set(names)]);
  return [
    contracts.length > 0 && t('table.usedByNodes', { names: list(contracts.map(each => each.nodeName)) }),
    relationFields.length > 0 &&
      t('table.usedByFields', { names: list(relationFields.map(each => `${each.table_name}.${each.name}`)) }),
    hooks.length > 0 && t('table.usedByHooks', { n: hooks.length }),
  ]
    .filter(Boolean)
    .join('; ');
}
