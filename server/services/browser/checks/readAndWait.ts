/*
 * Checks what an agent wants to read from a page or wait for on it, and fills in the defaults.
 * Where an element is named, both checks resolve its ref through `findElement` and hand on the
 * index and fingerprint from the snapshot. A read needs a snapshot whatever its target, while a
 * wait looks at the session only for an element.
 */
import { safeUrl } from '../../../runtime/turn/index.ts';
import type { ReadRequest, WaitRequest } from '../../../shared/records/browser.ts';
import { normalizeUrl } from '../addresses.ts';
import { failure } from '../failures.ts';
import type { BrowserSession } from '../sessions.ts';
import { type Asked, findElement, isWithin, namesOtherwise, requireSnapshot } from './element.ts';

const invalid = (message: string) => failure('INVALID_ACTION', message);

export function checkRead(session: BrowserSession, asked: Asked): ReadRequest {
  const { target, offset = 0, limit = 4000 } = asked;
  if (target !== 'page' && target !== 'main' && target !== 'element') {
    throw invalid('读取目标必须是 page | main | element');
  }
  if (namesOtherwise(asked)) throw invalid('读取元素只允许使用最新快照 ref');
  requireSnapshot(session);
  // Defaults replace only what is undefined, so a null offset or limit fails here.
  if (!isWithin(offset, 0, 1_000_000) || !isWithin(limit, 1, 6000)) throw invalid('读取分页参数无效');
  // The session's address stands after the spread, so an `expectedUrl` sent by the agent is
  // overwritten.
  const request: ReadRequest = { ...asked, target, offset, limit, expectedUrl: session.url };
  if (target !== 'element') return request;

  // Form fields may hold what the user has typed, so a valid ref isn't enough to read them.
  const element = findElement(session, asked);
  if (['input', 'textarea', 'select'].includes(element.tag) || element.editable) {
    throw failure('READ_FORBIDDEN', '表单和可编辑内容只能由用户读取');
  }
  return { ...request, index: element.i, expectedFingerprint: element.fingerprint };
}

export function checkWait(session: BrowserSession, asked: Asked): WaitRequest {
  const { condition, timeout_ms = 10_000, stable_ms = 500 } = asked;
  if (!['element', 'text', 'url', 'stability'].includes(condition as string)) {
    throw invalid('等待条件必须是 element | text | url | stability');
  }
  // Both times are tested whatever the condition: a bad `stable_ms` refuses a wait for text, too.
  if (!isWithin(timeout_ms, 100, 30_000) || !isWithin(stable_ms, 100, 5000))
    throw invalid('等待时间参数无效');
  // The times are written back with their defaults: a wait sent without `timeout_ms` carries 10000
  // from here on.
  const request = { ...asked, timeout_ms, stable_ms } as WaitRequest;
  switch (request.condition) {
    case 'element': {
      if (namesOtherwise(asked)) throw invalid('等待元素只允许使用最新快照 ref');
      if (asked.state !== 'visible' && asked.state !== 'hidden') {
        throw invalid('元素等待状态必须是 visible | hidden');
      }
      const element = findElement(session, asked);
      return { ...request, index: element.i, expectedFingerprint: element.fingerprint };
    }
    case 'text':
      checkWaitText(asked);
      return request;
    case 'url':
      // A relative address is refused, since `normalizeUrl` parses it without a base.
      return { ...request, url: String(safeUrl(normalizeUrl(asked.url))) };
    case 'stability':
      return request;
  }
}

function checkWaitText({ text, role }: Asked): void {
  if (typeof text !== 'string' || !text.trim() || text.length > 200) {
    throw invalid('等待文本必须是 1–200 个字符');
  }
  // A role has 1 to 41 characters and starts with a small letter: "button" passes, "Button"
  // doesn't.
  const isRole = typeof role === 'string' && /^[a-z][a-z0-9_-]{0,40}$/.test(role);
  if (role !== undefined && !isRole) throw invalid('等待 role 无效');
}
