import { isRecord } from '../../shared/isRecord.ts';
import { callBackend } from '../../shared/loopback.ts';

const TIMEOUT_MS = 15_000;
const MAX_REASON_CHARS = 2000;

/**
 * Asks the backend's own API on behalf of a tool, so that the rules and events are those of every other client.
 * A refusal is thrown with its reason and never comes back as data.
 */
export async function apiCall(
  method: string,
  path: string,
  body?: object,
  timeoutMs = TIMEOUT_MS,
  signal?: AbortSignal,
): Promise<Record<string, unknown>> {
  const response = await callBackend(path, {
    method,
    headers: { 'Content-Type': 'application/json', Accept: 'application/json' },
    body: body && JSON.stringify(body),
    signal: AbortSignal.any([AbortSignal.timeout(timeoutMs), ...(signal ? [signal] : [])]),
  });
  const answer = (await response.json().catch(() => ({}))) as Record<string, unknown>;
  if (!response.ok) throw new Error(reasonOf(answer.error) || `HTTP ${response.status}`);
  return answer;
}

/** Routes give a sentence, or a record that holds it. */
function reasonOf(error: unknown): string {
  if (isRecord(error)) return reasonOf(error.message ?? error.error ?? JSON.stringify(error));
  return typeof error === 'string' ? error.slice(0, MAX_REASON_CHARS) : '';
}
