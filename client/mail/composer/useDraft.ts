import { useDebounceFn, useEventListener, useTimeoutFn } from '@vueuse/core';
import { onScopeDispose, ref, shallowRef } from 'vue';
import type { DraftAttachment, MailDraft } from '../../../server/shared/records/mail.ts';
import { draftIdOf } from '../../../server/shared/rules/draftId.ts';
import { api, isMissing, isRefusedWith, RequestError } from '../../shared/api/index.ts';
import { whenComposed } from '../../shared/composing.ts';
import { translate as t } from '../../shared/i18n.ts';
import { sseBus } from '../../shared/live/liveEvents.ts';
import { subscribeMailEvents } from '../../shared/live/mailEvents.ts';
import { joinList } from '../../shared/text.ts';
import { showFailure, showStatus } from '../status.ts';
import {
  type ComposedDraft,
  composed,
  hasContent,
  inputOf,
  isOnItsWay,
  type Standing,
  wrongAddress,
} from './draft.ts';
import { mergeDrafts } from './mergeDrafts.ts';
import { storeAnew } from './storeAnew.ts';
import { type UnsavedLetter, unsavedLetter } from './unsavedLetter.ts';

const PAUSE_MS = 1400;
/** After a failure, such as that of a full disk. */
const RETRY_MS = 10_000;

/**
 * A draft while it is written: it saves itself in every pause, and nothing is edited while it is being sent. Agents may
 * write in it too: their changes take their place before the user's eyes, and nobody sends what they haven't seen.
 */
export function useDraft(
  initial: ComposedDraft,
  onSaved: (stored: MailDraft) => void,
  { typed = initial, sent }: Partial<UnsavedLetter> = {},
) {
  const draft = shallowRef(typed);
  /** What the backend had when the user last saw it. */
  let known = initial;
  /** What was sent to be saved and isn't answered; when the line breaks, or the page is closed, it may have arrived. */
  let unanswered = sent;
  /** Where the text began, or what others have made of it since; the editor shows it. */
  const begun = shallowRef(typed);
  const isDirty = ref(typed !== initial);
  const isSaving = ref(false);
  const isSending = ref(false);
  const savedAt = ref(initial.updatedAt);
  const error = ref('');
  /** Why the last save has failed; that no longer matters after the next one. */
  let unsaved = '';
  let changes = 0;
  let busy: Promise<unknown> | null = null;
  let isOver = false;
  /** What has become of the draft elsewhere. */
  const fate = ref<'sent' | 'deleted' | null>(null);
  const standing = shallowRef<Standing>(initial);
  /** Whether anybody has changed it since it was opened. */
  const isTouched = ref(isDirty.value);

  /** One request at a time, or an answer could be older than what has been done since. */
  async function inTurn<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    while (busy) await busy.catch(() => {});
    const turn = work().finally(() => {
      busy = null;
    });
    busy = turn;
    return turn;
  }

  function edit(fields: Partial<ComposedDraft>): void {
    if (isSending.value || isOver) return;
    draft.value = { ...draft.value, ...fields };
    isDirty.value = true;
    isTouched.value = true;
    fate.value = null;
    changes++;
    error.value = '';
    void saveSoon();
  }

  /** Saves what has changed; afterwards the draft has an id. */
  const save = () =>
    inTurn(async () => {
      if (!isDirty.value && draft.value.id) return;
      isSaving.value = true;
      await store().finally(() => {
        isSaving.value = false;
      });
    });

  async function store(): Promise<void> {
    if (!draft.value.id && unanswered) await findArrived();
    const written = draft.value;
    const before = changes;
    const earlier = unanswered;
    unanswered = written;
    try {
      take(await api.saveMailDraft(inputOf(written)), before);
      unanswered = undefined;
    } catch (failure) {
      unsaved = (failure as Error).message;
      if ((failure as RequestError).status) unanswered = earlier;
      if (written.id && isMissing(failure)) return keepAsNew(written, before);
      if (isRefusedWith(failure, 'DRAFT_ON_ITS_WAY')) standing.value = failure.data as Standing;
      if (isOutdated(failure) && (await (written.id ? takeOver() : findArrived()))) return store();
      throw failure;
    }
  }

  /** Otherwise the draft would be there twice. Answers whether a save has arrived whose answer hasn't. */
  async function findArrived(): Promise<boolean> {
    const { key = '' } = draft.value;
    const { drafts } = await api.getMailDrafts();
    const found = drafts.find(({ id }) => id === draftIdOf(key));
    if (!found) return false;
    known = composed(found);
    const { id, accountId, createdBy, updatedAt } = found;
    draft.value = { ...draft.value, id, accountId, createdBy, updatedAt };
    return true;
  }

  /** Ends what the user was about to do: an agent may have sent the draft, and twice would be once too often. */
  async function keepAsNew(written: ComposedDraft, before: number): Promise<never> {
    const lost = await beginAnew(written, before);
    const names = joinList(lost.map(({ filename }) => filename));
    const words = names ? [t('mail.draftGone'), t('mail.draftLostFiles', { names })] : [t('mail.draftGone')];
    const gone = new Error(words.join(' '));
    // The line in the composer goes away with the next word that is typed.
    showFailure(gone);
    throw gone;
  }

  /** Answers which files went with the old draft. */
  async function beginAnew(written: ComposedDraft, before: number): Promise<DraftAttachment[]> {
    const answer = await storeAnew(written, known.attachments);
    const { mode, messageId, threadId, attachments } = answer.draft;
    draft.value = { ...draft.value, mode, messageId, threadId, attachments };
    take(answer, before);
    const kept = new Set(attachments.map(({ uploadId }) => uploadId));
    return written.attachments.filter(({ uploadId }) => uploadId && !kept.has(uploadId));
  }

  /** For who closes a draft that is on its way: what they have written in it since becomes one of its own. */
  const saveApart = () =>
    inTurn(async () => {
      if (isDirty.value) await beginAnew(draft.value, changes);
    });

  type Answer = Awaited<ReturnType<typeof api.saveMailDraft>>;
  function take({ draft: stored }: Answer, before: number): void {
    // A stored draft keeps its account, even if the user has chosen another one during the first save.
    const { id, accountId, createdBy, updatedAt } = stored;
    draft.value = { ...draft.value, id, accountId, createdBy, updatedAt };
    known = composed(stored);
    standing.value = stored;
    if (changes === before) isDirty.value = false;
    if (error.value === unsaved) error.value = '';
    savedAt.value = updatedAt || new Date().toISOString();
    unsavedLetter.drop();
    onSaved(stored);
  }

  const saveSoon = useDebounceFn(async () => {
    if (isOver || isSending.value || !isDirty.value || !hasContent(draft.value)) return;
    await save().catch(failure => {
      tell(failure);
      if (!isRefused(failure)) saveLater();
    });
  }, PAUSE_MS);
  const { start: saveLater } = useTimeoutFn(() => void saveSoon(), RETRY_MS, { immediate: false });
  const tell = (failure: Error) => {
    error.value = failure.message;
  };
  void saveSoon();
  useEventListener('pagehide', () => {
    if (!isDirty.value || !hasContent(draft.value)) return;
    unsavedLetter.keep({ saved: known, typed: draft.value, sent: unanswered });
  });

  /** Answers whether the mail has left. */
  async function send(): Promise<boolean> {
    error.value = '';
    const wrong = wrongAddress(draft.value);
    if (draft.value.to.length === 0) error.value = t('mail.recipientRequired');
    else if (wrong) error.value = `${t('mail.badAddress')}: ${wrong}`;
    if (error.value) return false;
    isSending.value = true;
    const seen = begun.value;
    try {
      await (isDirty.value || !draft.value.id ? save() : inTurn(takeOver));
      if (begun.value !== seen) throw new Error(t('mail.draftChanged'));
      const { id } = draft.value;
      if (!id) throw new Error(t('mail.draftSaveRequired'));
      standing.value = {};
      const { outbox } = await api
        .sendMailDraft(id)
        .catch(failure => (isMissing(failure) ? keepAsNew(draft.value, changes) : Promise.reject(failure)));
      // Some of the recipients may have been refused.
      error.value = outbox.error ?? '';
      if (outbox.status === 'sent') return true;
      error.value ||= t(`mail.outbox.${outbox.status}`);
    } catch (failure) {
      tell(failure as Error);
    } finally {
      isSending.value = false;
    }
    return false;
  }

  async function remove(): Promise<void> {
    await inTurn(async () => {
      await api.deleteMailDraft(draft.value.id!).catch(failure => {
        if (!isMissing(failure)) throw failure;
      });
      // A save that waits for its turn would make the draft anew.
      end();
    });
  }

  /** From now on nothing is saved any more. */
  function end(): void {
    isOver = true;
    isDirty.value = false;
  }

  /** Brings what others have made of the draft together with what was typed; answers whether there was something. */
  async function takeOver(): Promise<boolean> {
    const { id, accountId } = draft.value;
    if (!id || isOver) return false;
    const { drafts } = await api.getMailDrafts(accountId);
    await whenComposed();
    const found = drafts.find(other => other.id === id);
    standing.value = found ?? {};
    if (!found) await findFate(id, accountId);
    if (!found || isOver || found.updatedAt === known.updatedAt) return false;
    isTouched.value = true;
    const theirs = composed(found);
    const isOwn = unanswered !== undefined && isSameLetter(theirs, unanswered);
    unanswered = undefined;
    const merged = mergeDrafts({ base: isOwn ? theirs : known, mine: draft.value, theirs });
    known = theirs;
    draft.value = merged.draft;
    savedAt.value = theirs.updatedAt;
    if (isOwn) return true;
    begun.value = merged.draft;
    showStatus(t(merged.isContested ? 'mail.draftContested' : 'mail.draftChanged'));
    return true;
  }
  async function findFate(id: string, accountId: string): Promise<void> {
    const answer = await api.getMailOutbox(accountId).catch(() => null);
    const isSent = answer?.outbox.some(({ draftId, status }) => draftId === id && status === 'sent');
    if (answer && !isDirty.value) fate.value = isSent ? 'sent' : 'deleted';
  }
  async function look(): Promise<void> {
    if (isSending.value) return;
    const waited = isOnItsWay(standing.value);
    await inTurn(takeOver).catch(() => {});
    if (waited && !isOnItsWay(standing.value)) void saveSoon();
  }
  onScopeDispose(subscribeMailEvents(() => void look()));

  // What couldn't be saved while the backend was away is saved when it is back.
  const onReconnected = () => void saveSoon();
  sseBus.onReconnected(onReconnected);
  onScopeDispose(() => {
    sseBus.offReconnected(onReconnected);
    end();
  });

  return {
    ...{ draft, begun, isDirty, isTouched, isSaving, isSending, savedAt, fate, standing, error },
    ...{ edit, save, saveApart, send, remove, end },
  };
}

const isSameLetter = (one: ComposedDraft, other: ComposedDraft): boolean =>
  one.html === other.html && one.text === other.text && one.subject === other.subject;

/** It would be again. */
const isRefused = (failure: unknown): boolean =>
  failure instanceof RequestError && failure.status !== undefined && failure.status < 500;
const isOutdated = (failure: unknown): boolean => isRefusedWith(failure, 'DRAFT_CHANGED');
