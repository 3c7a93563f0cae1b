import { randomUUID } from 'node:crypto';
import { queryAll, queryGet, queryRun, runTransaction } from './db.ts';

type ReportStatus = 'pending' | 'inflight' | 'acknowledged' | 'rejected' | 'quarantined';

/** What the company server is told of one hour of finished calls. It never changes. */
export interface UsageReport {
  report_id: string;
  key_hint: string;
  model: string;
  window_hour: string;
  tokens_in: number;
  tokens_out: number;
}

interface NewAttempt {
  keyHint: string;
  billingModel: string;
  inputTokens: number;
  /** Points for 1000 tokens. */
  price: object;
}

interface AttemptEnd {
  status: 'done' | 'aborted' | 'error';
  /** Absent when the call was never accepted, and so costs nothing. */
  billed?: { tokensIn?: number; tokensOut: number; source: 'provider' | 'estimated' };
  observedOutput: number;
  error: string | null;
}

/** Usage that the company server hasn't confirmed, at one price. */
export interface OpenUsage {
  hour: string;
  priceJson: string;
  tokensIn: number;
  tokensOut: number;
}

/** Finished calls that cost something and are in no report. */
const UNREPORTED = `report_id IS NULL AND completed_hour IS NOT NULL AND tokens_in IS NOT NULL
  AND tokens_out IS NOT NULL AND status IN ('done', 'aborted', 'interrupted_recovered')`;
/** `age_on_arrival` is how many seconds old a report was when the company server first had it. */
const IS_DUE = `(status = 'pending' OR (status = 'rejected' AND COALESCE(next_retry_at, '') <= ?)
  OR (status = 'quarantined' AND age_on_arrival IS NULL))`;
/** Named one by one, as the index finds them then. */
const IS_OPEN = `status IN ('pending', 'inflight', 'rejected', 'quarantined')`;
const AGE = 'unixepoch() - COALESCE(unixepoch(created_at), 0)';
const QUARANTINE_SECONDS = 6 * 24 * 60 * 60;
const MAX_REPORTS = 500;

const currentHour = () => new Date().toISOString().slice(0, 13);

export function openAttempt({ keyHint, billingModel, inputTokens, price }: NewAttempt): string {
  const id = randomUUID();
  queryRun(
    `INSERT INTO token_usage_attempts
      (attempt_id, key_hint, billing_model, started_hour, request_input_tokens, price_snapshot_json)
      VALUES (?, ?, ?, ?, ?, ?)`,
    [id, keyHint, billingModel, currentHour(), inputTokens, JSON.stringify(price)],
  );
  return id;
}

export function saveObservedOutput(id: string, tokens: number): void {
  queryRun(
    `UPDATE token_usage_attempts SET observed_output_tokens = ?, updated_at = CURRENT_TIMESTAMP
      WHERE attempt_id = ?`,
    [tokens, id],
  );
}

/** Without a figure of the vendor's, the input counts as it was estimated before the call. */
export function closeAttempt(id: string, { status, billed, observedOutput, error }: AttemptEnd): void {
  queryRun(
    `UPDATE token_usage_attempts SET status = ?, observed_output_tokens = ?, error = ?, usage_source = ?,
        completed_hour = ?, tokens_out = ?, tokens_in = CASE WHEN ? THEN COALESCE(?, request_input_tokens) END,
        updated_at = CURRENT_TIMESTAMP
      WHERE attempt_id = ?`,
    [
      status,
      observedOutput,
      error,
      billed?.source ?? 'unavailable',
      billed && currentHour(),
      billed?.tokensOut,
      billed ? 1 : 0,
      billed?.tokensIn,
      id,
    ],
  );
}

/** After a backend that was killed: its calls count as far as they had come, and its reports are sent again. */
export function recoverUsage(): void {
  runTransaction(() => {
    queryRun(
      `UPDATE token_usage_attempts SET status = 'interrupted_recovered', usage_source = 'estimated',
          tokens_in = request_input_tokens, tokens_out = observed_output_tokens,
          completed_hour = COALESCE(completed_hour, started_hour), updated_at = CURRENT_TIMESTAMP
        WHERE status = 'started'`,
    );
    releaseInflight();
  });
}

/** Gathers finished calls into reports, one for each key, model and hour, and sets aside what is too old. */
export function prepareReports(): void {
  runTransaction(() => {
    // One MIN alone lets the plain columns come from the row that it finds: the first call of each report.
    const groups = queryAll(
      `SELECT key_hint, billing_model, completed_hour, price_snapshot_json, created_at,
          SUM(tokens_in) AS tokens_in, SUM(tokens_out) AS tokens_out, MIN(created_at || attempt_id) AS first
        FROM token_usage_attempts WHERE ${UNREPORTED}
        GROUP BY key_hint, billing_model, completed_hour ORDER BY first`,
    );
    for (const group of groups) {
      const id = randomUUID();
      const calls = [group.key_hint, group.billing_model, group.completed_hour];
      queryRun(
        `INSERT INTO token_usage_reports (report_id, key_hint, billing_model, window_hour, tokens_in, tokens_out,
            price_snapshot_json, created_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
        [id, ...calls, group.tokens_in, group.tokens_out, group.price_snapshot_json, group.created_at],
      );
      queryRun(
        `UPDATE token_usage_attempts SET report_id = ?, updated_at = CURRENT_TIMESTAMP
          WHERE ${UNREPORTED} AND key_hint = ? AND billing_model = ? AND completed_hour = ?`,
        [id, ...calls],
      );
    }
    setAsideOverdue();
  });
}

/**
 * Reports that the company server had, and didn't confirm for so long, are a case for its administrator. Those that
 * never arrived still go out.
 */
function setAsideOverdue(): void {
  queryRun(
    `UPDATE token_usage_reports SET status = 'quarantined', reject_reason = 'reconciliation_expired',
        updated_at = CURRENT_TIMESTAMP
      WHERE status IN ('pending', 'rejected') AND ${AGE} - COALESCE(age_on_arrival, 0) >= ${QUARANTINE_SECONDS}`,
  );
}

/** Takes the oldest reports that are due; until they are settled or released nobody else gets them. */
export function takeReports(): UsageReport[] {
  return runTransaction(() => {
    const reports = queryAll<UsageReport>(
      `SELECT report_id, key_hint, billing_model AS model, window_hour, tokens_in, tokens_out
        FROM token_usage_reports WHERE ${IS_DUE} ORDER BY created_at, report_id LIMIT ${MAX_REPORTS}`,
      [new Date().toISOString()],
    );
    for (const { report_id } of reports) {
      queryRun(
        `UPDATE token_usage_reports SET status = 'inflight', attempts = attempts + 1,
          updated_at = CURRENT_TIMESTAMP WHERE report_id = ?`,
        [report_id],
      );
    }
    return reports;
  });
}

export function hasDueReports(): boolean {
  const now = new Date().toISOString();
  return queryGet(`SELECT 1 FROM token_usage_reports WHERE ${IS_DUE} LIMIT 1`, [now]) !== null;
}

/** The company server has answered, and so had the reports that were just sent. */
export function noteArrival(): void {
  queryRun(
    `UPDATE token_usage_reports SET age_on_arrival = COALESCE(age_on_arrival, ${AGE})
      WHERE status = 'inflight'`,
  );
}

export function releaseInflight(): void {
  queryRun(
    `UPDATE token_usage_reports SET status = 'pending', updated_at = CURRENT_TIMESTAMP
      WHERE status = 'inflight'`,
  );
  setAsideOverdue();
}

export function findReport(id: string): { status: ReportStatus; attempts: number } | null {
  return queryGet('SELECT status, attempts FROM token_usage_reports WHERE report_id = ?', [id]);
}

export function acknowledgeReport(id: string): void {
  settleReport(id, 'acknowledged', null, null);
}

export function rejectReport(id: string, reason: string, nextRetryAt: string): void {
  settleReport(id, 'rejected', reason, nextRetryAt);
}

function settleReport(
  id: string,
  status: ReportStatus,
  reason: string | null,
  nextRetryAt: string | null,
): void {
  queryRun(
    `UPDATE token_usage_reports SET status = ?, reject_reason = ?, next_retry_at = ?,
      updated_at = CURRENT_TIMESTAMP WHERE report_id = ?`,
    [status, reason, nextRetryAt, id],
  );
}

export function openUsageOf(keyHint: string): OpenUsage[] {
  return queryAll<OpenUsage>(
    `SELECT window_hour AS hour, price_snapshot_json AS priceJson, tokens_in AS tokensIn, tokens_out AS tokensOut
        FROM token_usage_reports WHERE ${IS_OPEN} AND key_hint = ?
      UNION ALL
      SELECT completed_hour, price_snapshot_json, SUM(tokens_in), SUM(tokens_out)
        FROM token_usage_attempts WHERE key_hint = ? AND ${UNREPORTED}
        GROUP BY billing_model, completed_hour, price_snapshot_json`,
    [keyHint, keyHint],
  );
}

export function countUnacknowledged(): number {
  return queryGet<{ count: number }>(
    `SELECT (SELECT COUNT(*) FROM token_usage_reports WHERE ${IS_OPEN})
      + (SELECT COUNT(*) FROM token_usage_attempts WHERE ${UNREPORTED}) AS count`,
  )!.count;
}

/** Whether a report was set aside, of one key or of any. */
export function hasQuarantined(keyHint: string | null = null): boolean {
  const found = queryGet(
    `SELECT 1 FROM token_usage_reports WHERE status = 'quarantined' AND key_hint = COALESCE(?, key_hint) LIMIT 1`,
    [keyHint],
  );
  return found !== null;
}

/** Takes away what the company server hasn't confirmed. */
export function dropOpenUsage(): void {
  runTransaction(() => {
    queryRun(
      `DELETE FROM token_usage_attempts WHERE report_id IS NULL
        OR report_id IN (SELECT report_id FROM token_usage_reports WHERE ${IS_OPEN})`,
    );
    queryRun(`DELETE FROM token_usage_reports WHERE ${IS_OPEN}`);
  });
}
