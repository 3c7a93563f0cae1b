/*
 * Serves requests that arrive as live events for the web page of an app, and sends the outcome of
 * each back through the API. A request is either a look at the page or an act on it; riskier acts
 * first probe the element and may need the user's consent. The ids in `running` tell whether an
 * answer is still wanted: cancelling or unmounting removes them, and acts check this between their
 * steps. A single open question is shared by all requests, and the caller gets a function to end
 * it.
 */
import { onBeforeUnmount } from 'vue';
import type { AppRecord } from '../../../../server/shared/records/apps.ts';
import type { ActRequest } from '../../../../server/shared/records/browser.ts';
import {
  buildActionScript,
  buildProbeScript,
  buildUploadAwareSnapshotScript,
  fill,
  type SnapshotFilter,
  slide,
} from '../../../../server/shared/rules/pageControl/index.ts';
import { api } from '../../../shared/api/index.ts';
import { openDialog } from '../../../shared/dialogs/index.ts';
import { translate as t } from '../../../shared/i18n.ts';
import { sseBus } from '../../../shared/live/liveEvents.ts';
import { inTime, PageFailure } from '../../../shared/platform/webView.ts';
import ActQuestion from './ActQuestion.vue';
import type { AppPage } from './appPage.ts';

/** A little less than the backend waits. */
const ANSWER_MS = 10_000;
const MAX_FILES = 20;
/**
 * These are probed before they run; other actions go straight to the page.
 */
const GUARDED = ['click', 'type', 'enter', 'upload'];

interface Circumstances {
  app: () => AppRecord;
  /** Null before there is one. */
  page: () => AppPage | null;
  isTakenOver: () => boolean;
  /** Pictures are taken only of what the user sees. */
  isSeen: () => boolean;
  /** Looks at the page to which the last one leads, once it is there. */
  lookAround: <Seen>(work: () => Promise<Seen>) => Promise<Seen>;
}

/** What a page says about the element that is meant. */
interface Probe {
  found: boolean;
  tag: string;
  type: string;
  text: string;
  /** Names the row or the like to which it belongs. */
  in: string;
  /**
   * Stands in for the index when the request names none.
   */
  index: number | null;
  sensitive: boolean;
  multiple: boolean;
  version: string;
  url: string;
  fingerprint: string;
}

const takenOver = () => new PageFailure('USER_TAKEOVER', '用户正在接管页面，Agent 操作已暂停');

/** Fills a field, and makes sure that it has taken it. */
async function type({ run }: AppPage, action: ActRequest, isOver: () => boolean): Promise<object> {
  // For a slider the fault of fill is ignored and the outcome of slide counts instead.
  const { isSlider, fault } = await fill(run, action);
  const reason = isSlider ? (await slide(run, action, isOver)).fault : fault;
  if (reason) throw isOver() ? takenOver() : new PageFailure('TYPE_NOT_APPLIED', reason);
  return { done: true };
}

/** Does in the web page of an app what agents ask for. The answered function ends a question that is open, if it is meant. */
export function usePageActions({ app, page, isTakenOver, isSeen, lookAround }: Circumstances) {
  // Holds the open question so that a second one is refused and others can end it. Without a
  // filter endQuestion ends whatever is open; with one, only a question whose permission matches.
  let question: { permission: string; end: () => void } | null = null;
  const endQuestion = (isMeant: (question: { permission: string }) => boolean = () => true) => {
    if (question && isMeant(question)) question.end();
  };

  async function act(shown: AppPage, request: ActRequest, isOver: () => boolean): Promise<object> {
    if (!GUARDED.includes(request.action)) return shown.run(buildActionScript(request));
    const probe = await shown.run<Probe>(buildProbeScript(request));
    if (!probe.found) throw new Error('元素不存在：先 snapshot 刷新引用');
    // A copy, so what consent adds later does not change the request. An index of 0 is kept, since
    // ?? passes over only null and undefined.
    const action = { ...request, index: request.index ?? probe.index ?? undefined };
    const isUpload = action.action === 'upload';
    if (isUpload && !isUploadable(action, probe)) throw new Error('上传目标或文件列表无效');
    if (isUpload || probe.sensitive) {
      // Adds the expected version, fingerprint and address if the user was asked, and nothing if
      // the permission is already allowed.
      Object.assign(action, await allow(shown, isUpload ? 'upload' : 'sensitive', action, probe));
    }
    // The probe and the question both take time, in which the request may have been cancelled or
    // the user may have taken over. This is the last moment to stop before the page is touched.
    if (isOver()) throw new PageFailure('ABORTED', t('chat.browser.requestCancelled'));
    if (isUpload) return shown.upload(action);
    return action.action === 'type' ? type(shown, action, isOver) : shown.run(buildActionScript(action));
  }

  /** Answers what the page must still be when the act reaches it, if the user was asked. */
  async function allow(
    shown: AppPage,
    permission: string,
    action: ActRequest,
    probe: Probe,
  ): Promise<Partial<ActRequest>> {
    const mode = shown.modeOf(permission);
    if (mode === 'deny') throw shown.denial(permission);
    if (mode === 'allow') return {};
    // Without a version there would be nothing to tie the user's consent to, so the question is
    // not even asked.
    if (!probe.version) throw new Error('请先获取最新页面快照');
    if (!(await ask(permission, action, probe)))
      throw new PageFailure('ABORTED', t('chat.browser.requestCancelled'));
    // Reads the permissions afresh, as they may have changed while the question was open. Only a
    // denial counts here; a mode of ask has just been answered.
    if (!shown.isForAgents() || shown.modeOf(permission) === 'deny') throw shown.denial(permission);
    return {
      expectedVersion: probe.version,
      expectedFingerprint: probe.fingerprint,
      expectedUrl: probe.url,
    };
  }

  /** One at a time; the page, the user and the time can end it. */
  async function ask(
    permission: string,
    { action, files = [] }: ActRequest,
    { text, tag, in: record }: Probe,
  ): Promise<boolean> {
    // Counts as a refusal, which allow reports as ABORTED.
    if (question) return false;
    const over = new AbortController();
    const end = () => over.abort();
    question = { permission, end };
    // Time running out takes the same way as endQuestion: the signal aborts.
    const timer = setTimeout(end, ANSWER_MS);
    const isAllowed = await openDialog(ActQuestion, {
      app: app(),
      action,
      target: record ? t('chat.browser.elementOf', { label: text || tag, record }) : text,
      files: files.map(path => path.split(/[\\/]/).at(-1)!),
      over: over.signal,
    });
    clearTimeout(timer);
    question = null;
    // Anything but a plain true, such as a dialog closed without an answer, is a no.
    return isAllowed === true;
  }

  async function perform(reqId: string, payload: Payload, wantsPicture: boolean): Promise<object> {
    const shown = page()!;
    // Asked anew at each step, because both the set and the takeover can change while the act
    // waits.
    const isOver = () => !running.has(reqId) || isTakenOver();
    if (isTakenOver()) throw takenOver();
    const result = await (payload.kind === 'act' ? act(shown, payload.action, isOver) : look(shown, payload));
    return wantsPicture && isSeen() ? { ...result, ...(await keepPicture(shown)) } : result;
  }

  function look({ run, place }: AppPage, filter: SnapshotFilter): Promise<object> {
    const silence = () => new PageFailure('PAGE_LOADING', t('chat.browser.pageLoading'));
    const looking = lookAround(async () => {
      const seen = await run<object>(buildUploadAwareSnapshotScript(filter));
      return { ...seen, url: place() };
    });
    // Covers the wait for the page as well as the snapshot, so a page that never settles still
    // gives an answer.
    return inTime(looking, ANSWER_MS, silence);
  }

  async function keepPicture(shown: AppPage): Promise<object> {
    const screenshotPath = `browser-shots/${Date.now()}.png`;
    try {
      await api.writeAppFile(app().id, screenshotPath, await shown.takePicture());
      return { screenshotPath };
    } catch (error) {
      // A failed picture is reported beside the result and does not turn a finished act into a
      // failure.
      return { screenshotError: (error as Error).message };
    }
  }

  /** Requests whose agents wait for an answer. */
  const running = new Set<string>();
  const stop = sseBus.follow({
    // Interrupts nothing by itself; an act notices at its next call of isOver.
    vnxapp_browser_cancel: ({ reqId }) => void running.delete(reqId),
    async vnxapp_browser_request({ appId, reqId, payload, record }) {
      // Also keeps perform from meeting a null page.
      if (appId !== app().id || !page()) return;
      running.add(reqId);
      // Failures become answers too, so the agent is not left waiting. Errors without a code, such
      // as that of a missing element, carry only their message.
      const answer = await perform(reqId, payload as Payload, record).then(
        result => ({ ok: true, result, error: null }),
        ({ message, code }: Partial<PageFailure>) => ({
          ok: false,
          result: null,
          error: message ?? null,
          ...(code && { errorCode: code }),
        }),
      );
      running.delete(reqId);
      // Whoever has asked may have given up.
      await api.appBrowserRespond(appId, { reqId, ...answer }).catch(() => {});
    },
  });
  onBeforeUnmount(() => {
    stop();
    // Emptying the set makes isOver true for acts still under way, so they end at their next check
    // instead of going on without the component.
    running.clear();
    endQuestion();
  });
  return endQuestion;
}

type Payload = ({ kind: 'snapshot' } & SnapshotFilter) | { kind: 'act'; action: ActRequest };

/**
 * The index may come from the request or the probe, but one must be there. A field for a single
 * file takes exactly 1, one for several takes 1 to 20; an empty list is refused by both.
 */
function isUploadable({ files, index }: ActRequest, { tag, type, multiple }: Probe): boolean {
  const count = Array.isArray(files) ? files.length : 0;
  const isInput = tag === 'input' && type === 'file' && Number.isInteger(index);
  return isInput && count > 0 && count <= (multiple ? MAX_FILES : 1);
}
