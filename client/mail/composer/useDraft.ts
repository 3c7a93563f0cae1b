import { useDebounceFn } from '@vueuse/core';
import { onScopeDispose, ref, shallowRef } from 'vue';
import { api, RequestError } from '../../shared/api/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { sseBus } from '../../shared/liveEvents.ts';
import { subscribeMailEvents } from '../../shared/mailEvents.ts';
import { showFailure, showStatus } from '../status.ts';
import { answeredMessage, type ComposedDraft, hasContent, inputOf, wrongAddress } from './draft.ts';

const PAUSE_MS = 1400;

/** A draft while it is written: it saves itself in every pause, and nothing is edited while it is being sent. */
export function useDraft(initial: ComposedDraft, onSaved: () => void) {
  const draft = shallowRef(initial);
  /** Where the text began, or what others have made of it since; the editor shows it. */
  const begun = shallowRef(initial);
  const isDirty = ref(false);
  const isSaving = ref(false);
  const isSending = ref(false);
  const savedAt = ref(initial.updatedAt);
  const error = ref('');
  /** Why the last save has failed; that no longer matters after the next one. */
  let unsaved = '';
  let changes = 0;
  let saving: Promise<void> | null = null;
  let isOver = false;

  function edit(fields: Partial<ComposedDraft>): void {
    if (isSending.value || isOver) return;
    draft.value = { ...draft.value, ...fields };
    isDirty.value = true;
    changes++;
    error.value = '';
    void saveSoon();
  }

  /** Saves what has changed; afterwards the draft has an id. One save runs at a time. */
  async function save(): Promise<void> {
    while (saving) await saving.catch(() => {});
    if (!isDirty.value && draft.value.id) return;
    saving = store().finally(() => {
      saving = null;
      isSaving.value = false;
    });
    isSaving.value = true;
    await saving;
  }

  async function store(): Promise<void> {
    const written = draft.value;
    const before = changes;
    try {
      take(await api.saveMailDraft(inputOf(written)), before);
    } catch (failure) {
      unsaved = (failure as Error).message;
      if (!written.id || !isGone(failure)) throw failure;
      await keepAsNew(written, before);
    }
  }

  /** Ends what the user was about to do: an agent may have sent the draft, and twice would be once too often. */
  async function keepAsNew(written: ComposedDraft, before: number): Promise<never> {
    const answer = await storeAnew(written);
    const { mode, messageId, threadId, attachments } = answer.draft;
    draft.value = { ...draft.value, mode, messageId, threadId, attachments };
    take(answer, before);
    const gone = new Error(t('mail.draftGone'));
    // The line in the composer goes away with the next word that is typed.
    showFailure(gone);
    throw gone;
  }

  type Answer = Awaited<ReturnType<typeof api.saveMailDraft>>;
  function take({ draft: stored }: Answer, before: number): void {
    const { id, createdBy, updatedAt } = stored;
    draft.value = { ...draft.value, id, createdBy, updatedAt };
    if (changes === before) isDirty.value = false;
    if (error.value === unsaved) error.value = '';
    savedAt.value = updatedAt || new Date().toISOString();
    onSaved();
  }

  const saveSoon = useDebounceFn(async () => {
    if (isOver || isSending.value || !isDirty.value || !hasContent(draft.value)) return;
    await save().catch(tell);
  }, PAUSE_MS);
  const tell = (failure: Error) => {
    error.value = failure.message;
  };

  /** Answers whether the mail has left. */
  async function send(): Promise<boolean> {
    error.value = '';
    const wrong = wrongAddress(draft.value);
    if (draft.value.to.length === 0) error.value = t('mail.recipientRequired');
    else if (wrong) error.value = `${t('mail.badAddress')}: ${wrong}`;
    if (error.value) return false;
    isSending.value = true;
    try {
      await save();
      const { id } = draft.value;
      if (!id) throw new Error(t('mail.draftSaveRequired'));
      const { outbox } = await api
        .sendMailDraft(id)
        .catch(failure => (isGone(failure) ? keepAsNew(draft.value, changes) : Promise.reject(failure)));
      if (outbox.status === 'sent') return true;
      error.value = outbox.error || t(`mail.outbox.${outbox.status}`);
    } catch (failure) {
      tell(failure as Error);
    } finally {
      isSending.value = false;
    }
    return false;
  }

  async function remove(): Promise<void> {
    await saving?.catch(() => {});
    await api.deleteMailDraft(draft.value.id!).catch(failure => {
      if (!isGone(failure)) throw failure;
    });
    end();
  }

  /** From now on nothing is saved any more. */
  function end(): void {
    isOver = true;
    isDirty.value = false;
  }

  /** Nobody sends what they haven't seen: what an agent has changed takes its place before the user's eyes. */
  async function takeOver(): Promise<void> {
    const { id, accountId } = draft.value;
    const isTouched = () => isDirty.value || isSaving.value || isSending.value || isOver;
    if (!id || isTouched()) return;
    const { drafts } = await api.getMailDrafts(accountId);
    const stored = drafts.find(other => other.id === id);
    if (!stored || isTouched() || wrongAddress(draft.value)) return;
    if (stored.updatedAt <= (draft.value.updatedAt ?? '')) return;
    draft.value = stored;
    begun.value = stored;
    savedAt.value = stored.updatedAt;
    showStatus(t('mail.draftChanged'));
  }
  onScopeDispose(subscribeMailEvents(() => takeOver().catch(() => {})));

  // What couldn't be saved while the backend was away is saved when it is back.
  const onReconnected = () => void saveSoon();
  sseBus.onReconnected(onReconnected);
  onScopeDispose(() => {
    sseBus.offReconnected(onReconnected);
    end();
  });

  return { draft, begun, isDirty, isSaving, isSending, savedAt, error, edit, save, send, remove, end };
}

const isGone = (failure: unknown): boolean => failure instanceof RequestError && failure.status === 404;

/** Keeps a draft that others have sent or deleted as a new one, in its thread if that can still be found. */
async function storeAnew(written: ComposedDraft): ReturnType<typeof api.saveMailDraft> {
  const input = { ...inputOf(written), id: undefined, messageId: await findAnswered(written) };
  if (!input.messageId) input.mode = 'new';
  try {
    return await api.saveMailDraft(input);
  } catch (failure) {
    // Files that were uploaded for the draft have gone with it.
    const attachments = input.attachments?.filter(({ attachmentId }) => attachmentId) ?? [];
    if (attachments.length === input.attachments?.length) throw failure;
    return api.saveMailDraft({ ...input, attachments });
  }
}

async function findAnswered(draft: ComposedDraft): Promise<string | undefined> {
  if (!draft.threadId || draft.mode === 'new') return undefined;
  const answer = await api.getMailThread(draft.threadId).catch(() => null);
  return answer ? answeredMessage(draft, answer.thread.messages) : undefined;
}
