import type { NodeContract } from '../../server/shared/records/map.ts';

/** An entry of a contract; without a state, all rows of the table are meant. */
export const contractEntry = (tableId: string, state?: string | null): NodeContract['consumes'][number] =>
  state ? { tableId, state } : { tableId };
