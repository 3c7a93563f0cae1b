import { isRecord } from '../../../shared/isRecord.ts';
import { isFilled, isText } from '../../../shared/isText.ts';
import { safeRelative } from '../declaration/index.ts';
import type { Report } from '../faults.ts';
import { isWebview, membersOf, recordsOf } from './values.ts';

type Fields = Record<string, unknown>;

const ID = /^[a-z][a-z0-9-]{0,40}$/;
const KINDS = ['http', 'process', 'ui'];

/** Checks how the app proves that it does its work. */
export function validateVerification(declared: unknown, runtime: unknown, ui: unknown, report: Report): void {
  if (declared === undefined || declared === null) return;
  if (!isRecord(declared) || !Array.isArray(declared.checks)) {
    report('manifest.verification', 'checks');
    return;
  }
  const processes = recordsOf(membersOf(runtime).processes);
  const ids = new Set<string>();
  for (const [index, check] of declared.checks.entries()) {
    const at = `manifest.verification.checks[${index}]`;
    if (!isRecord(check) || !isText(check.id) || !ID.test(check.id)) {
      report(at, 'noId');
      continue;
    }
    const { id, kind, component } = check;
    if (ids.has(id)) report(at, 'repeatedId', { id });
    ids.add(id);
    if (!KINDS.includes(kind as string)) {
      report(`${at}.kind`, 'oneOf', { choices: KINDS.join(' | ') });
      continue;
    }
    const kindOfComponent = processes.find(process => process.id === component)?.kind;
    if (kind === 'http') checkAnswer(check, kindOfComponent, at, report);
    if (kind === 'process') checkRun(check, kindOfComponent, at, report);
    if (kind === 'ui') {
      if (!isWebview(ui)) report(at, 'checkNeedsWebview');
      if (!isFilled(check.selector)) report(`${at}.selector`, 'selector');
    }
    if (!isRecord(check.expect)) report(`${at}.expect`, 'expect');
  }
}

function checkAnswer({ path, method, expect }: Fields, component: unknown, at: string, report: Report): void {
  if (component !== 'service') report(`${at}.component`, 'checkComponent', { kind: 'service' });
  if (!isText(path) || !/^\/(?!\/)/.test(path)) report(`${at}.path`, 'checkPath');
  if (method !== undefined && method !== 'GET' && method !== 'POST') report(`${at}.method`, 'checkMethod');
  const { status = 200, includes } = membersOf(expect);
  const isStatus = Number.isInteger(status) && Number(status) >= 100 && Number(status) <= 599;
  if (!isRecord(expect) || !isStatus) report(`${at}.expect.status`, 'checkStatus');
  if (!isText(includes) || includes === '') report(`${at}.expect.includes`, 'checkIncludes');
}

function checkRun({ expect }: Fields, component: unknown, at: string, report: Report): void {
  const { exitCode, file } = membersOf(expect);
  if (component !== 'one-shot') report(`${at}.component`, 'checkComponent', { kind: 'one-shot' });
  if (exitCode !== undefined && !Number.isInteger(exitCode)) report(`${at}.expect.exitCode`, 'wholeNumber');
  if (file !== undefined && !safeRelative(file)) report(`${at}.expect.file`, 'checkFile');
}
