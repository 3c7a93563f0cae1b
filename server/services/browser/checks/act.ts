/*
 * Turns an agent's raw request for a page act into a checked one, together with the element it
 * aims at and the kind of permission it calls for. The tests go from the general to the
 * particular: a known action, no element named other than by ref, a snapshot, the element, and
 * what the act demands of it. Navigating, and scrolling without a ref, return before a snapshot is
 * required. A request that breaks a rule throws a failure.
 */
import type { TurnMeta } from '../../../runtime/session/types.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { ActName, ActRequest, SnapshotElement } from '../../../shared/records/browser.ts';
import { soundsSensitive } from '../../../shared/rules/pageControl/sensitiveWords.ts';
import { normalizeUrl } from '../addresses.ts';
import { failure } from '../failures.ts';
import type { BrowserSession } from '../sessions.ts';
import { type Asked, findElement, namesOtherwise, requireSnapshot } from './element.ts';
import { findUploads } from './uploads.ts';

const ACTS = ['click', 'type', 'enter', 'scroll', 'navigate', 'upload'] as const;
const LONGEST_TEXT = 10_000;

export interface CheckedAct {
  action: ActRequest;
  element: SnapshotElement | null;
  /** What the user may want to decide about. */
  permission: 'upload' | 'sensitive' | null;
}

const invalid = (message: string) => failure('INVALID_ACTION', message);

/** Finds out what an act is about, or refuses it. */
export function checkAct(session: BrowserSession, asked: unknown, toolMeta: TurnMeta): CheckedAct {
  if (!isRecord(asked) || !ACTS.includes(asked.action as ActName)) {
    throw invalid('动作必须是 click/type/enter/scroll/navigate/upload');
  }
  if (namesOtherwise(asked)) throw invalid('通用浏览器只允许使用最新快照中的 ref');
  const action = asked as Asked & ActRequest;
  if (action.action === 'navigate') {
    return { action: { ...action, url: normalizeUrl(action.url) }, element: null, permission: null };
  }
  const isAimed = Boolean(action.ref);
  if (action.action === 'scroll' && !isAimed) return { action, element: null, permission: null };

  requireSnapshot(session);
  // Without a name, Enter goes to what has the focus.
  const element = action.action === 'enter' && !isAimed ? null : findElement(session, action);
  // The index comes from the snapshot's element; a request that brought an index of its own was
  // refused above.
  const aimed = element ? { ...action, index: element.i } : action;
  // Only Enter without a ref gets here, as `findElement` throws when it finds nothing. What has
  // the focus is unknown, so the act counts as sensitive.
  if (!element) return { action: aimed, element, permission: 'sensitive' };
  switch (action.action) {
    case 'scroll':
      if (element.uploadOnly) throw invalid('隐藏文件输入框不能作为滚动目标');
      return { action: aimed, element, permission: null };
    case 'upload':
      return {
        action: { ...aimed, files: checkUpload(element, asked, toolMeta) },
        element,
        permission: 'upload',
      };
    default: {
      if (element.uploadOnly) throw invalid('隐藏文件输入框只能用于上传');
      if (action.action === 'type') checkText(element, asked.text);
      // Enter can submit a form, so it is sensitive on whatever element; clicking and typing are
      // so only if the element is marked or its text sounds like it.
      const isSensitive = action.action === 'enter' || element.sensitive || soundsSensitive(element.text);
      return { action: aimed, element, permission: isSensitive ? 'sensitive' : null };
    }
  }
}

function checkUpload(element: SnapshotElement, { files }: Asked, toolMeta: TurnMeta): string[] {
  if (element.tag !== 'input' || element.type !== 'file') throw invalid('上传目标必须是文件输入框');
  const paths = findUploads(files, toolMeta);
  // `findUploads` has already refused an empty list, so this stops two or more files.
  if (!element.multiple && paths.length !== 1) throw invalid('此文件输入框只能选择一个文件');
  return paths;
}

/**
 * An empty text passes, and so do exactly 10000 characters.
 */
function checkText(element: SnapshotElement, text: unknown): void {
  if (typeof text !== 'string' || text.length > LONGEST_TEXT) {
    throw invalid('输入文本必须是长度不超过 10000 的字符串');
  }
  if (element.credential) throw failure('CREDENTIALS_FORBIDDEN', '密码和凭据字段只能由用户接管填写');
}
