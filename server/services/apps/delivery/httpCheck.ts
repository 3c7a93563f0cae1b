/*
 * Sends one request to a running component and judges first the status, then the text of the
 * answer. A request that fails, times out or is redirected becomes a failed stage with its reason
 * instead of an exception.
 */
import { messageOf } from '../../../shared/messageOf.ts';
import type { AppCheck, VerificationStage } from '../../../shared/records/apps.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { status } from '../programs/index.ts';
import { stage } from './stage.ts';

const DEFAULT_PATIENCE_MS = 10_000;

/** Asks a service of the app for something, and looks at its answer. */
export async function checkService(job: Job, check: AppCheck): Promise<VerificationStage> {
  const { component, path = '/', method = 'GET', body, expect } = check;
  const asked = status(job).components.find(({ id }) => id === component);
  if (!asked?.baseUrl || asked.status !== 'running') return stage('failed', 'serviceStopped');
  const address = URL.parse(path, asked.baseUrl);
  // The path '/health' stays on the service, while '//other/x' or a full address changes the
  // origin and fails. An address that can't be parsed is null and fails here too.
  if (address?.origin !== new URL(asked.baseUrl).origin) return stage('failed', 'serviceLeft');
  try {
    const response = await fetch(address, {
      method,
      ...(body !== undefined && {
        body: JSON.stringify(body),
        headers: { 'content-type': 'application/json' },
      }),
      redirect: 'error',
      signal: AbortSignal.timeout(patience(check.timeoutMs)),
    });
    // The time limit covers reading the body as well, so this belongs inside the try.
    const text = await response.text();
    const { status: expected, includes } = expect ?? {};
    // With no expected status anything from 200 to 299 will do; an expected 404 is met by 404
    // alone.
    if (expected === undefined ? !response.ok : response.status !== expected) {
      return stage('failed', 'wrongStatus', { expected }, { status: response.status });
    }
    if (includes !== undefined && !text.includes(includes)) {
      return stage('failed', 'evidenceMissing', { includes });
    }
    const evidence = includes ?? `HTTP ${response.status}`;
    return stage('passed', 'answered', { status: response.status, evidence });
  } catch (error) {
    // fetch reports network trouble as a general error and keeps the actual one in `cause`.
    const { cause = error } = error as Error;
    return stage('failed', 'requestFailed', undefined, { reason: messageOf(cause) });
  }
}

/**
 * 200 becomes 1,000 and 60,000 becomes 30,000; the text '5000' or NaN gives the default.
 */
const patience = (timeoutMs: unknown): number =>
  typeof timeoutMs === 'number' && Number.isFinite(timeoutMs)
    ? Math.min(Math.max(timeoutMs, 1000), 30_000)
    : DEFAULT_PATIENCE_MS;
