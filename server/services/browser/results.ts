/*
 * Reduces what a window sends to known fields of known types and lengths, and gives the elements
 * of a snapshot the names that agents use. The project functions copy field by field, so whatever
 * else a page slips in is dropped. acceptSnapshot then takes a projected snapshot, checks its
 * elements and makes it the one that the session refers to.
 */
import { randomUUID } from 'node:crypto';
import { safeUrl, sanitizeResult } from '../../runtime/turn/index.ts';
import { isRecord } from '../../shared/isRecord.ts';
import type {
  ActRequest,
  BrowserOperation,
  ElementState,
  PageSnapshot,
  ReadRequest,
  SnapshotElement,
} from '../../shared/records/browser.ts';
import type { BrowserSession } from './sessions.ts';

const MOST_ELEMENTS = 200;
const STATES: ElementState[] = ['ticked', 'pressed', 'selected', 'open', 'disabled'];

type Raw = Record<string, unknown>;
/**
 * Anything but a record counts as an empty one, so the projections needn't expect null or a list.
 */
const recordOf = (value: unknown): Raw => (isRecord(value) ? value : {});
/**
 * Null and undefined give an empty text, not the words "null" or "undefined".
 */
const textOf = (value: unknown, length = Number.POSITIVE_INFINITY) => String(value ?? '').slice(0, length);

/** What a window answers, as the agent gets it: web pages have a say in it. */
export function projectResult(operation: BrowserOperation, result: unknown): object {
  const raw = recordOf(result);
  switch (operation.kind) {
    case 'snapshot':
      return projectSnapshot(raw);
    case 'read':
      return projectRead(operation, raw);
    case 'wait':
      return { matched: raw.matched === true, timed_out: raw.timed_out === true };
    case 'act':
      return projectAct(operation.action, raw);
  }
}

export function projectSnapshot(result: unknown): PageSnapshot {
  // The result is sanitised as a whole before the cuts below, so that no cut can split something
  // the sanitiser would look for.
  const { url, title, version, status, has_more, elements } = recordOf(sanitizeResult(recordOf(result)));
  const listed = Array.isArray(elements) ? elements.slice(0, MOST_ELEMENTS) : [];
  return {
    url: textOf(safeUrl(textOf(url))),
    title: textOf(title, 300),
    version: textOf(version),
    ...(Number.isInteger(status) && { status: Number(status) }),
    ...(has_more === true && { has_more }),
    elements: listed.map(element => projectElement(recordOf(element))),
  };
}

function projectElement(raw: Raw): SnapshotElement {
  // Only a real true counts; "true" or 1 from a page is taken as false.
  const is = (name: string) => raw[name] === true;
  return {
    i: Number(raw.i),
    tag: textOf(raw.tag),
    type: textOf(raw.type),
    text: textOf(raw.text, 80),
    ...(typeof raw.in === 'string' && raw.in && { in: raw.in.slice(0, 60) }),
    role: textOf(raw.role, 41),
    inForm: is('inForm'),
    credential: is('credential'),
    sensitive: is('sensitive'),
    editable: is('editable'),
    multiple: is('multiple'),
    hidden: is('hidden'),
    uploadOnly: is('uploadOnly'),
    inShadow: is('inShadow'),
    inFrame: is('inFrame'),
    ...Object.fromEntries(STATES.filter(is).map(state => [state, true])),
    fingerprint: textOf(raw.fingerprint, 300),
  };
}

function projectRead({ offset, limit }: ReadRequest, raw: Raw): object {
  // Without a usable next offset the agent is left where it was, at the offset it asked for.
  const next = Number.isInteger(raw.next_offset) ? raw.next_offset : offset;
  return { text: textOf(raw.text, limit), offset, next_offset: next, has_more: raw.has_more === true };
}

function projectAct({ action }: ActRequest, raw: Raw): object {
  if (action === 'upload') {
    const { count } = raw;
    return { files_selected: raw.files_selected === true, ...(Number.isInteger(count) && { count }) };
  }
  const { scrollY, scrollTop, scrolled, scope, url } = raw;
  return {
    done: raw.done === true,
    ...(Number.isFinite(scrollY) && { scrollY }),
    ...(Number.isFinite(scrollTop) && { scrollTop }),
    ...(typeof scrolled === 'boolean' && { scrolled }),
    ...(['window', 'container', 'none'].includes(scope as string) && { scope }),
    ...(typeof url === 'string' && url && { url: safeUrl(url) }),
  };
}

/** Makes a snapshot the latest one: from now on its elements can be named. Null if they can't be told apart. */
export function acceptSnapshot(
  session: BrowserSession,
  snapshot: PageSnapshot,
): PageSnapshot<SnapshotElement & { ref: string }> | null {
  const { elements } = snapshot;
  // Indices 0, 1, 1 leave a set of two for three elements, so the snapshot is refused. The session
  // stays untouched then, and the earlier refs go on working.
  const indices = new Set(elements.map(({ i }) => i));
  const isSound = elements.every(({ i, fingerprint }) => Number.isInteger(i) && i >= 0 && fingerprint);
  if (!isSound || indices.size !== elements.length) return null;
  const named = elements.map(element => ({ ...element, ref: newRef() }));
  session.version = snapshot.version;
  session.url = snapshot.url;
  // A map keeps one entry per ref: with one clash among 200 elements it holds 199, and all names
  // are drawn again.
  session.refs = new Map(named.map(element => [element.ref, element]));
  // Two have got the same name by chance.
  if (session.refs.size < named.length) return acceptSnapshot(session, snapshot);
  return { ...snapshot, elements: named };
}

/** Models pay for each letter, and copy short names without a slip. */
const newRef = () => randomUUID().slice(0, 8);
