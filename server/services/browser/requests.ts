/*
 * Carries a request of an agent from the first check to the answer. Opening a page and all
 * requests but waits share one line per chat; start then checks the session and the operation,
 * looks up what the user permits, and either refuses, asks the user or dispatches. The promise in
 * the pending request is settled elsewhere, by an answer, a timeout or a change of the page, and
 * start only waits for it.
 */
import { randomUUID } from 'node:crypto';
import { broadcast } from '../../events/sse.ts';
import type { TurnMeta } from '../../runtime/session/types.ts';
import { Lines } from '../../shared/lines.ts';
import type { BrowserOperation } from '../../shared/records/browser.ts';
import type { Refusal } from '../../shared/refusal.ts';
import { browserPermissions } from '../../storage/settings/index.ts';
import { type CheckedAct, checkAct } from './checks/act.ts';
import type { Asked } from './checks/element.ts';
import { checkRead, checkWait } from './checks/readAndWait.ts';
import { refuseSecrets } from './checks/uploads.ts';
import { askUser } from './confirmation.ts';
import { dispatch } from './dispatch.ts';
import { failure } from './failures.ts';
import { openPage } from './open.ts';
import { addRequest, type PendingRequest, rejectRequest, writeAudit } from './pending.ts';
import { assertChatId } from './scope.ts';
import { type BrowserSession, sessions } from './sessions.ts';

/** One thing at a time happens in a page. */
const lines = new Lines();

export const open = (chatSessionId: string, url: unknown, { signal }: { signal?: AbortSignal } = {}) =>
  lines.run(chatSessionId, () => openPage(chatSessionId, url, signal));

/** Has the window of a chat look at its page or act on it. Waits only look, and run beside the rest. */
export async function request(
  chatSessionId: string,
  asked: Asked,
  toolMeta: TurnMeta = {},
  { signal }: { signal?: AbortSignal } = {},
): Promise<object> {
  // The checks are part of what waits in line, so they judge the session as it is when the turn
  // comes.
  const begin = () => start(chatSessionId, asked, toolMeta, signal);
  return asked.kind === 'wait' ? begin() : lines.run(chatSessionId, begin);
}

async function start(
  chatSessionId: string,
  asked: Asked,
  toolMeta: TurnMeta,
  signal?: AbortSignal,
): Promise<object> {
  assertChatId(chatSessionId);
  const session = requireReady(chatSessionId);
  const { operation, act } = check(session, asked, toolMeta);
  // Null for an act that needs no permission: it then has no mode, is dispatched without a
  // question and leaves no audit line.
  const audit = act && auditOf(act, session, chatSessionId);
  const pending: PendingRequest = {
    reqId: randomUUID(),
    chatSessionId,
    operation,
    state: 'new',
    navigationGeneration: session.navigationGeneration,
    snapshotSeq: 0,
    audit: audit ?? null,
    answer: Promise.withResolvers(),
  };
  const mode = audit?.mode;
  if (mode === 'deny') throw noteRefusal(pending);
  // This stands before addRequest and askUser, so a throw leaves nothing pending and the user
  // isn't bothered.
  refuseSecrets(act?.action.files);

  // Each snapshot takes the next number, 1 for the first of a session; other operations keep 0.
  if (operation.kind === 'snapshot') pending.snapshotSeq = ++session.snapshotSeq;
  if (operation.kind === 'act' && act) guard(operation, act, session, mode === 'ask');
  // It must be registered before it can be aborted: rejectRequest ignores a request that isn't
  // pending, and the wait below would not end.
  addRequest(pending);
  const abort = () => rejectRequest(pending, failure('ABORTED', '浏览器请求已取消'));
  signal?.addEventListener('abort', abort, { once: true });
  // An aborted signal fires no event for a new listener. The request is still new here, so its
  // rejection tells the window nothing.
  if (signal?.aborted) abort();
  else if (mode === 'ask' && act) askUser(pending, act);
  else dispatch(pending, mode === 'allow');
  try {
    return await pending.answer.promise;
  } finally {
    signal?.removeEventListener('abort', abort);
  }
}

function requireReady(chatSessionId: string): BrowserSession {
  const session = sessions.get(chatSessionId);
  if (!session?.ready) throw failure('HOST_NOT_READY', '受控浏览器窗口尚未打开或页面尚未就绪');
  if (session.takeover) throw failure('USER_TAKEOVER', '用户正在接管页面，Agent 写入与快照已暂停');
  return session;
}

/** Acts about which the user may decide are written down, with the decision. */
function auditOf({ action, permission }: CheckedAct, { url }: BrowserSession, chatSessionId: string) {
  if (!permission) return null;
  const mode = browserPermissions.modeFor(chatSessionId, permission);
  // An address that can't be parsed gives null, and so an empty origin. Path and query stay out of
  // the audit.
  const origin = URL.parse(url)?.origin ?? '';
  return { action: action.action, permission, mode, origin, fileCount: action.files?.length ?? 0 };
}

function check(
  session: BrowserSession,
  asked: Asked,
  toolMeta: TurnMeta,
): { operation: BrowserOperation; act?: CheckedAct } {
  const { kind, text, role } = asked;
  switch (kind) {
    case 'snapshot': {
      // A filter that is null or undefined is left out altogether, while an empty text is passed
      // on.
      const filter = {
        ...(text != null && { text: String(text).slice(0, 200) }),
        ...(role != null && { role: String(role).slice(0, 41) }),
      };
      return { operation: { kind, ...filter } };
    }
    case 'read':
      // The kind comes last, so that nothing the check returns can replace it.
      return { operation: { ...checkRead(session, asked), kind } };
    case 'wait':
      return { operation: { ...checkWait(session, asked), kind } };
    case 'act': {
      const act = checkAct(session, asked.action, toolMeta);
      return { operation: { kind, action: act.action }, act };
    }
    default:
      throw failure('INVALID_ARGUMENT', 'payload.kind 必须是 snapshot | read | wait | act');
  }
}

/** Says what the page must still be when the act reaches it: all of it, if the user is asked for this very page. */
function guard(
  operation: BrowserOperation & { kind: 'act' },
  { action, element }: CheckedAct,
  { url, version }: BrowserSession,
  isAsked: boolean,
): void {
  // Enter counts as aimed even without an element, so it is bound to the address of the page.
  const isAimed = element || action.action === 'enter';
  // A click on an element in mode ask carries all three guards; in mode allow it lacks
  // expectedVersion, so a newer snapshot alone doesn't stop it.
  const guards = {
    ...(isAsked && { expectedVersion: version }),
    ...(isAimed && { expectedUrl: url }),
    ...(element && { expectedFingerprint: element.fingerprint }),
  };
  // A scroll of the whole page gets the address in its action only, and only if one is known.
  const isScroll = action.action === 'scroll' && !element && url;
  operation.action = { ...action, ...guards, ...(isScroll && { expectedUrl: url }) };
  Object.assign(operation, guards);
}

/** The user has decided so for this chat. */
function noteRefusal(request: PendingRequest): Refusal {
  // The request was never added, so rejectRequest would do nothing for it. Audit line and notice
  // are therefore written here.
  const { chatSessionId, audit } = request;
  const permission = audit?.permission ?? '';
  const code = 'PERMISSION_DENIED';
  writeAudit(request, 'rejected', code);
  broadcast('agent_browser_notice', { chatSessionId, code, permission });
  const isUpload = permission === 'upload';
  return failure(code, isUpload ? '当前对话浏览器不允许 Agent 上传文件' : '当前对话浏览器不允许敏感操作');
}
