import { randomUUID } from 'node:crypto';
import { nextNews } from '../../../events/nextNews.ts';
import { keepTrying } from '../../../models/keepTrying.ts';
import { keepTeamBatch } from '../../../models/twins/batches.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { MAX_BATCH_ROWS } from '../../../shared/rules/limits.ts';
import { titleOfRow } from '../../../shared/rules/tables/rowTitles.ts';
import { teamId } from '../../../shared/rules/tables/teamId.ts';
import { forgetAnswer } from '../twinReplica/index.ts';
import { endBatch, takeBack } from './batchEnds.ts';
import { type BatchedRow, FORBIDDEN, type RowEnd, type Working, workAtRow } from './batchedRow.ts';
import { seenOf } from './beginning.ts';
import { capabilityOf } from './capabilities.ts';
import type { RequestOptions } from './requests.ts';

type Values = Record<string, unknown>;

export interface BatchOptions extends RequestOptions {
  rowIds?: string[] | null;
  filters?: Values | null;
  inputMapping?: Record<string, string> | null;
  outputMapping?: Record<string, string> | null;
}

export interface BatchState {
  batchId: string;
  twinId: string;
  tableId: string;
  total: number;
  /** Also rows whose work is left to whoever is on duty. */
  done: number;
  failed: number;
  rows: ({ rowId: string; requestId: string } & RowEnd)[];
  /** What the rows are called, also those that are deleted meanwhile. */
  titles: Record<string, string>;
  cancelled: boolean;
}

/** Nobody has to be told of everything: it is looked at now and then, too. */
const LOOK_MS = 5000;

/** Some work at several rows of a team's table. Each of them ends in a result or in a reason that the user reads. */
export class TeamBatch {
  readonly state: BatchState;
  readonly #working: Working;
  #open: BatchedRow[];
  /** Those that aren't left to others, of whom the user hears each time. */
  #own: BatchedRow[];

  constructor(twinId: string, tableId: string, options: BatchOptions, working: Working) {
    const { getTable, getRow, listRows } = working.tables;
    const table = getTable(tableId);
    if (table?.teamTwinId !== twinId) throw new Refusal(400, '团队表不存在', { code: 'TEAM_TABLE_MISSING' });
    capabilityOf(twinId, String(options.capabilityKey ?? ''));
    const { rowIds, filters } = options;
    const rows = rowIds?.length
      ? [...new Set(rowIds)].flatMap(id => getRow(id) ?? []).filter(row => row.table_id === tableId)
      : listRows(tableId, { filters, limit: MAX_BATCH_ROWS });
    if (rows.length === 0) throw new Refusal(400, '没有匹配的团队业务行', { code: 'NO_ROWS' });
    if (rows.length > MAX_BATCH_ROWS) {
      throw new Refusal(400, `单次最多处理 ${MAX_BATCH_ROWS} 行`, { code: 'TOO_MANY_ROWS' });
    }
    const prefix = teamId(twinId, 'row', '');
    this.#working = working;
    this.#open = rows.map(({ id }) => {
      const key = id.slice(prefix.length);
      const asked = { requestId: randomUUID(), seen: seenOf(twinId, key), isAsked: false };
      return { twinId, id, key, options, faults: 0, ...asked };
    });
    this.#own = this.#open;
    this.state = {
      ...{ batchId: randomUUID(), twinId, tableId, total: rows.length, done: 0, failed: 0, rows: [] },
      titles: Object.fromEntries(rows.map(row => [row.id, titleOfRow(row, table)])),
      cancelled: false,
    };
    this.#keep();
  }

  #keep(): void {
    const { batchId: id, twinId } = this.state;
    const rows = this.#own.map(({ key, requestId, why }) => ({ key, requestId, why }));
    keepTeamBatch({ id, twinId, rows, isTold: false });
  }

  /** Works at one row after another. Those at which others work, or that the team can't hear of yet, hold up none. */
  async run(): Promise<void> {
    while (this.#open.length > 0) {
      for (const row of [...this.#open]) {
        const end = await workAtRow(row, this.#working);
        // What the end of the backend cuts off is told at the next start.
        if (this.#working.isEnding() || this.state.cancelled) return;
        if (end?.error === FORBIDDEN) return this.stop(FORBIDDEN);
        if (end) this.#note(row, end);
      }
      if (this.#open.length > 0) await nextNews(['twin_execution_changed', 'map_updated'], LOOK_MS);
    }
  }

  /** Ends all that is still open, for the same reason. */
  stop(error: string): void {
    if (this.state.cancelled) return;
    this.state.cancelled = true;
    for (const row of [...this.#open]) this.#note(row, { success: false, status: 'failed', error });
  }

  #note(row: BatchedRow, end: RowEnd): void {
    const { state } = this;
    this.#open = this.#open.filter(other => other !== row);
    forgetAnswer(row.requestId);
    if (end.status === 'requested') this.#own = this.#own.filter(other => other !== row);
    if (!end.success) row.why = end.error ?? '';
    state.rows.push({ rowId: row.id, requestId: row.requestId, ...end });
    state[end.success ? 'done' : 'failed']++;
    if (this.#open.length === 0) {
      const undone = this.#own.flatMap(({ key, requestId, why }) =>
        why === undefined ? [] : { key, requestId, why },
      );
      endBatch({ id: state.batchId, twinId: state.twinId }, undone);
    } else if (end.status === 'requested' || !end.success) {
      keepTrying(() => this.#keep());
      // The other rows may take hours, in which a colleague on duty would do it.
      if (!end.success) keepTrying(() => takeBack(row));
    }
    if (!state.cancelled || this.#open.length === 0) this.#working.tell(state);
  }
}
