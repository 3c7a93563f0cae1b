/*
 * Checks whether the sign by which a program shows that it has started fits its kind and has the
 * fields it needs. Declaring none is fine. An unknown type ends the check at once, since the later
 * rules all build on it; after that, each rule reports for itself.
 */
import { isRecord } from '../../../shared/isRecord.ts';
import type { Report } from '../faults.ts';
import { safeRelative } from './paths.ts';

const TYPES = ['http', 'spawn', 'stdout', 'file', 'exit', 'none'];

/** Checks how a program says when it has started. */
export function validateReadiness(
  { kind, port, readiness }: Record<string, unknown>,
  process: string,
  report: Report,
): void {
  if (readiness === undefined) return;
  const at = `${process}.readiness`;
  if (!isRecord(readiness) || !TYPES.includes(readiness.type as string)) {
    report(at, 'readiness');
    return;
  }
  const { type, path, contains, timeoutMs } = readiness;
  if (type === 'http') {
    if (!isLocalPath(path)) report(`${at}.path`, 'localPath');
    if (!port) report(at, 'httpNeedsPort');
  }
  if (type === 'exit' && kind !== 'one-shot') report(at, 'exitOfOneShot');
  // A one-shot program is ready by ending or not waited for, so `http` or `stdout` is a fault
  // here, just as `exit` is for the other kinds.
  if (kind === 'one-shot' && type !== 'exit' && type !== 'none') report(at, 'oneShotReadiness');
  if (kind === 'resource' && type !== 'none') report(at, 'resourceReadiness');
  if (type === 'stdout' && !(typeof contains === 'string' && contains))
    report(`${at}.contains`, 'stdoutText');
  if (type === 'file' && !safeRelative(path)) report(`${at}.path`, 'readinessFile');
  if (timeoutMs !== undefined && !isPatience(timeoutMs)) report(`${at}.timeoutMs`, 'timeout');
}

/** A path on a server of the app: with two slashes it would name another one. */
const isLocalPath = (path: unknown): boolean => typeof path === 'string' && /^\/(?!\/)/.test(path);

/**
 * Whole milliseconds with both ends included: 1000 and 120000 pass, 999 and the text `5000` don't.
 */
const isPatience = (value: unknown): boolean =>
  Number.isInteger(value) && Number(value) >= 1000 && Number(value) <= 120_000;
