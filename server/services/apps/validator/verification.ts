/*
 * Checks the part of a manifest that says how the app is to be examined: a list of checks and,
 * optionally, things to look for on its page. Each check must first pass `isNamed`, then has its
 * kind judged, and http and process checks are also held against the kind of the runtime process
 * they name. Both lists go through the same `isNamed` and its set, so an id may occur only once in
 * the two together. Nothing is run here; only the declaration is read.
 */
import { isRecord } from '../../../shared/isRecord.ts';
import { isFilled, isText } from '../../../shared/isText.ts';
import { canLookAt } from '../../../shared/rules/appChecks.ts';
import { safeRelative } from '../declaration/index.ts';
import type { Report } from '../faults.ts';
import { normalizeUi } from '../manifest/ui.ts';
import { isWebview, membersOf, recordsOf } from './values.ts';

type Fields = Record<string, unknown>;

/**
 * A small letter and up to 40 more characters, so 41 at most: `up` and `list-2` pass, `2nd`
 * doesn't.
 */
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
  /** Whether it has an id of its own. */
  function isNamed(check: unknown, at: string): check is Fields {
    if (!isRecord(check) || !isText(check.id) || !ID.test(check.id)) {
      report(at, 'noId');
      return false;
    }
    // A repeated id is reported, but the check still counts as named, so its other fields are
    // examined too.
    if (ids.has(check.id)) report(at, 'repeatedId', { id: check.id });
    ids.add(check.id);
    return true;
  }

  for (const [index, check] of declared.checks.entries()) {
    const at = `manifest.verification.checks[${index}]`;
    if (!isNamed(check, at)) continue;
    const { kind, component } = check;
    if (!KINDS.includes(kind as string)) {
      report(`${at}.kind`, 'oneOf', { choices: KINDS.join(' | ') });
      continue;
    }
    // Undefined when no process has that id, which then fails the comparison in `checkAnswer` or
    // `checkRun` just as a wrong kind does.
    const kindOfComponent = processes.find(process => process.id === component)?.kind;
    if (kind === 'http') checkAnswer(check, kindOfComponent, at, report);
    if (kind === 'process') checkRun(check, kindOfComponent, at, report);
    if (kind === 'ui') {
      if (!isWebview(ui)) report(at, 'checkNeedsWebview');
      if (!isFilled(check.selector)) report(`${at}.selector`, 'selector');
    }
    if (!isRecord(check.expect)) report(`${at}.expect`, 'expect');
  }

  checkOnPage(declared.page, ui, runtime, isNamed, report);
}

/** What has to be on the page, whichever way the workbench shows it. */
function checkOnPage(
  page: unknown,
  ui: unknown,
  runtime: unknown,
  isNamed: (check: unknown, at: string) => check is Fields,
  report: Report,
): void {
  if (page === undefined) return;
  const where = 'manifest.verification.page';
  // An empty list asks for nothing, so it passes even when the page can't be looked at.
  if (!Array.isArray(page)) report(where, 'list');
  else if (page.length > 0 && !canLookAt(normalizeUi(ui, runtime))) report(where, 'pageOutOfSight');
  for (const [index, check] of (Array.isArray(page) ? page : []).entries()) {
    const at = `${where}[${index}]`;
    if (!isNamed(check, at)) continue;
    // The default covers a missing `expect` only; any other value that is no record is reported
    // below.
    const { selector, text, expect = {} } = check;
    // One of the three is enough to say what to look for.
    const isMeant = isFilled(selector) || isFilled(text) || isFilled(membersOf(expect).includes);
    if (!isMeant || !isRecord(expect)) report(at, 'selectorOrText');
  }
}

function checkAnswer({ path, method, expect }: Fields, component: unknown, at: string, report: Report): void {
  if (component !== 'service') report(`${at}.component`, 'checkComponent', { kind: 'service' });
  // A single leading slash is required, because `//host/x` would be read as an address on another
  // host.
  if (!isText(path) || !/^\/(?!\/)/.test(path)) report(`${at}.path`, 'checkPath');
  if (method !== undefined && method !== 'GET' && method !== 'POST') report(`${at}.method`, 'checkMethod');
  // Without a status 200 is assumed, but a missing `expect` is still reported. A check that lacks
  // it therefore gets messages for status, includes and, from the caller, `expect` itself.
  const { status = 200, includes } = membersOf(expect);
  // `Number.isInteger` turns down the text `'200'`; `Number()` only satisfies the type checker.
  const isStatus = Number.isInteger(status) && Number(status) >= 100 && Number(status) <= 599;
  if (!isRecord(expect) || !isStatus) report(`${at}.expect.status`, 'checkStatus');
  if (!isText(includes) || includes === '') report(`${at}.expect.includes`, 'checkIncludes');
}

function checkRun({ expect }: Fields, component: unknown, at: string, report: Report): void {
  const { exitCode, file } = membersOf(expect);
  if (component !== 'one-shot') report(`${at}.component`, 'checkComponent', { kind: 'one-shot' });
  // Exit code and file are both optional and judged only when given.
  if (exitCode !== undefined && !Number.isInteger(exitCode)) report(`${at}.expect.exitCode`, 'wholeNumber');
  if (file !== undefined && !safeRelative(file)) report(`${at}.expect.file`, 'checkFile');
}
