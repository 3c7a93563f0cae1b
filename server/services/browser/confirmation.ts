/*
 * Holds an act back until the user has answered, then dispatches or rejects it. `askUser` marks
 * the request as awaiting confirmation, sets its deadline and broadcasts what the user has to
 * know. `confirm` finds the request by that mark and lets it go on only if the page is still at
 * the version the act was meant for.
 */
import { basename } from 'node:path';
import { broadcast } from '../../events/sse.ts';
import { t } from '../../i18n/index.ts';
import type { ActRequest, SnapshotElement } from '../../shared/records/browser.ts';
import type { CheckedAct } from './checks/act.ts';
import { dispatch } from './dispatch.ts';
import { failure } from './failures.ts';
import { findRequest, type PendingRequest, rejectAfter, rejectRequest } from './pending.ts';
import { sessions } from './sessions.ts';

const CONFIRM_TIMEOUT = 60_000;

/** Asks the user about an act; it goes on with their answer. */
export function askUser(request: PendingRequest, { action, element }: CheckedAct): void {
  const { chatSessionId, reqId } = request;
  const { action: name, files } = action;
  request.state = 'awaiting_confirmation';
  rejectAfter(request, CONFIRM_TIMEOUT, failure('CONFIRMATION_EXPIRED', '敏感动作确认已过期'));
  // Files go out by name only, without their folders. `expiresAt` uses the same 60 seconds as the
  // deadline above.
  broadcast('agent_browser_confirm', {
    chatSessionId,
    reqId,
    description: describe(action, element),
    action: name,
    target: nameTarget(element),
    ...(files && { files: files.map(file => basename(file)) }),
    version: expectedVersion(request),
    expiresAt: Date.now() + CONFIRM_TIMEOUT,
  });
}

/** Which "Delete" of many it is. */
function nameTarget(element: SnapshotElement | null): string {
  const label = (element?.text || element?.tag || 'element').slice(0, 100);
  return element?.in ? t('chat.elementOf', { label, record: element.in }) : label;
}

function describe({ action, files = [] }: ActRequest, element: SnapshotElement | null): string {
  // The tag of an upload field would tell the user little, so two files for a field without text
  // read as: Upload 2 file(s) to “file input”.
  const isBare = action === 'upload' && !element?.text;
  const target = `“${isBare ? 'file input' : nameTarget(element)}”`;
  if (action === 'upload') return `Upload ${files.length} file(s) to ${target}`;
  const verbs: Partial<Record<ActRequest['action'], string>> = { enter: 'Press Enter on', type: 'Type into' };
  return `${verbs[action] ?? 'Click'} ${target}`;
}

/**
 * Never undefined: an act without an expected version yields an empty string, as do other kinds of
 * operation.
 */
const expectedVersion = ({ operation }: PendingRequest) =>
  (operation.kind === 'act' && operation.expectedVersion) || '';

/** The user's answer to what an agent wants to do. */
export function confirm(chatSessionId: string, reqId: unknown, approved: boolean): void {
  // Once an approved request is dispatched its state has changed, so a second answer finds
  // nothing.
  const request = findRequest(chatSessionId, reqId, 'awaiting_confirmation');
  if (!request) throw failure('CONFIRMATION_EXPIRED', '确认请求不存在或已过期');
  const session = sessions.get(chatSessionId);
  // A no comes first, so it is reported as the user's refusal even if the page has changed
  // meanwhile.
  if (!approved) {
    rejectRequest(request, failure('CONFIRMATION_DENIED', '用户拒绝了敏感动作'));
  } else if (session?.takeover) {
    // The next test also catches a missing session, whose undefined version can't equal the
    // expected string.
    rejectRequest(request, failure('USER_TAKEOVER', '用户正在接管页面'));
  } else if (session?.version !== expectedVersion(request)) {
    rejectRequest(request, failure('CONFIRMATION_EXPIRED', '页面已变化，请重新快照和确认'));
  } else {
    dispatch(request, true);
  }
}
