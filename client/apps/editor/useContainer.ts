import { computed, onScopeDispose, reactive, ref, shallowRef, toRaw } from 'vue';
import type { AppContainer, AppWorkflow } from '../../../server/shared/records/appAuthoring.ts';
import { api, type RequestError } from '../../shared/api/index.ts';
import { isRefusedWith } from '../../shared/api/request.ts';
import { openDialog } from '../../shared/dialogs/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { sseBus } from '../../shared/live/liveEvents.ts';
import { sharedRead } from '../../shared/live/sharedRead.ts';
import { useToast } from '../../shared/toast.ts';
import ConflictResolutionModal from './ConflictResolutionModal.vue';
import { type AppDraft, aliasAt, copyPayload, draftOf, newDraft, payloadOf } from './draft.ts';
import { completeRuntime, hideKeys } from './runtime.ts';

const NEWER_MS = 6000;

interface Owner {
  jobTitle: (id: string) => string;
  /** What keeps the draft from being saved, after it was told. */
  refuses: () => boolean;
  /** It is gone, and nothing of the draft is wanted. */
  onClose: () => void;
}

/** An app in its editor: what was read of it, the draft, and how both become one again. */
export function useContainer(appId: string | null, owner: Owner) {
  const { toast } = useToast();
  const id = ref(appId);
  const draft = ref<AppDraft | null>(null);
  /** As it was read the last time; null for a new app. */
  const stored = shallowRef<AppContainer | null>(null);
  /** What programs run on here, for an app that isn't stored yet. */
  const machine = ref('darwin-arm64');
  const failure = ref('');
  /** Names the state that the draft is based on, and a newer one that somebody else has saved. */
  const revision = { base: '', newer: '' };
  const elsewhere = ref<'' | 'updated' | 'deleted'>('');
  const isSaving = ref(false);
  /** The text of the page, while it holds changes that the draft doesn't. */
  const jsonText = ref<string | null>(null);

  // The programs' files may weigh megabytes: they are compared only when one of them has changed.
  const texts = computed(() => textOf(draft.value));
  const files = computed(() => JSON.stringify(draft.value?.runtime.files));
  const saved = shallowRef({ texts: '', files: '' });
  const textOf = (value: AppDraft | null) =>
    value &&
    JSON.stringify({
      ...value,
      jobs: id.value ? [] : value.jobs,
      runtime: { ...value.runtime, files: null },
    });
  const now = () => ({ texts: texts.value ?? '', files: files.value ?? '' });
  const isDirty = computed(
    () =>
      draft.value !== null &&
      (jsonText.value !== null || texts.value !== saved.value.texts || files.value !== saved.value.files),
  );

  function take(container: AppContainer): void {
    stored.value = container;
    draft.value = draftOf(container);
    revision.base = container.authoringRevision;
    elsewhere.value = '';
    jsonText.value = null;
    failure.value = '';
    saved.value = now();
  }

  async function load(): Promise<void> {
    if (!id.value) {
      void api.getAppPlatform().then(answer => {
        machine.value = answer.platform;
      });
      draft.value = newDraft(t('apps.editor.defaultFieldLabel'));
      saved.value = now();
      return;
    }
    isGivenUp = true;
    await look();
    isGivenUp = false;
  }

  function noteDeleted(): void {
    elsewhere.value = 'deleted';
    if (!isDirty.value && !isSaving.value) owner.onClose();
  }

  let isLookWanted = false;
  /** What is stored is wanted, and nothing of a draft. */
  let isGivenUp = false;
  const readStored = sharedRead(
    async () => {
      const own = id.value!;
      return { own, answer: await api.getAppContainer(own).catch((error: RequestError) => error) };
    },
    ({ own, answer }) => {
      if (own !== id.value) return;
      if (isSaving.value) {
        isLookWanted = true;
        return;
      }
      if (answer instanceof Error) {
        if (answer.status === 404) noteDeleted();
        else failure.value = answer.message;
      } else if (isGivenUp) take(answer);
      else if (answer.authoringRevision === revision.base) stored.value = answer;
      else if (isDirty.value) {
        revision.newer = answer.authoringRevision;
        elsewhere.value = 'updated';
      } else take(answer);
    },
  );

  /** Somebody else may have changed it. What the user has typed stays; a draft without changes follows. */
  async function look(): Promise<void> {
    if (!id.value || elsewhere.value === 'deleted') return;
    isLookWanted = isSaving.value;
    if (!isLookWanted) await readStored();
  }

  onScopeDispose(
    sseBus.follow(
      {
        app_updated: ({ appId }) => void (appId === id.value && look()),
        app_deleted: ({ appId }) => void (appId === id.value && noteDeleted()),
      },
      { onReconnected: () => void look() },
    ),
  );

  /** Runs what changes the app; a second one is refused. Answers nothing when it has failed, which was told. */
  async function change<Answer>(work: () => Promise<Answer>, explain: (msg: string) => string) {
    if (isSaving.value) return;
    isSaving.value = true;
    try {
      return await work();
    } catch (error) {
      const { data, message } = error as RequestError;
      if (data?.code === 'APP_NOT_FOUND') elsewhere.value = 'deleted';
      else if (data?.code === 'APP_REVISION_CONFLICT') {
        revision.newer = data.currentRevision;
        elsewhere.value = 'updated';
      } else toast.error(explain(message));
    } finally {
      isSaving.value = false;
      if (isLookWanted) void look();
    }
  }

  /** Answers whether nothing of the draft would be lost now, as far as the user cares. */
  async function save(options: { asCopy?: boolean; expected?: string } = {}): Promise<boolean> {
    if (isSaving.value || !draft.value) return false;
    const isForced = options.asCopy || options.expected;
    if (elsewhere.value && !isForced) return settle();
    if (owner.refuses()) return false;
    completeRuntime(draft.value.runtime, platform.value);
    if (id.value && !isDirty.value && !isForced) {
      // Each save ends what was proven of the app.
      toast.success(t('apps.editor.saved'));
      return true;
    }
    const [snapshot, answer] = await write(options);
    if (!answer) return elsewhere.value ? settle() : false;
    saved.value = snapshot;
    await look();
    // Whoever reads this may save again at once.
    if (isDirty.value) toast.warn(t('apps.editor.savedWithNewer'), NEWER_MS);
    else toast.success(t('apps.editor.saved'));
    return true;
  }

  async function write({ asCopy, expected }: { asCopy?: boolean; expected?: string }) {
    const own = toRaw(draft.value!);
    const original = id.value;
    const { title } = own;
    // Beside the original, nobody could tell it by its tile.
    const newTitle = asCopy && elsewhere.value === 'updated' ? t('apps.editor.copyTitle', { title }) : title;
    draft.value!.title = newTitle;
    const before = now();
    const answer = await change(
      async () => {
        if (!original) return create(payloadOf(own));
        if (asCopy) return create(copyPayload(own, original, workflows.value));
        return update(original, payloadOf(own, stored.value), expected || revision.base);
      },
      msg => t('apps.editor.saveFailed', { msg }),
    );
    if (!answer) {
      if (own.title === newTitle) draft.value!.title = title;
      return [before, null] as const;
    }
    id.value = answer.id;
    revision.base = answer.authoringRevision;
    elsewhere.value = '';
    const sent: AppDraft = JSON.parse(before.texts);
    hideKeys(draft.value!.runtime, sent.runtime.keys);
    hideKeys(sent.runtime, sent.runtime.keys);
    // The workflows of a new app are its own from now on.
    if (!original) sent.jobs = [];
    return [{ ...before, texts: JSON.stringify(sent) }, answer] as const;
  }
  const update = async (appId: string, payload: object, expectedRevision: string) => ({
    id: appId,
    ...(await api.saveAppContainer(appId, { ...payload, workflows: [], expectedRevision })),
  });

  /** What the next new app is called. When nobody has heard that it was made, the next save finds it by that. */
  let newId = crypto.randomUUID();
  async function create(payload: object) {
    try {
      const answer = await api.createApp({ ...payload, newId });
      newId = crypto.randomUUID();
      return answer;
    } catch (error) {
      if (!isRefusedWith(error, 'APP_ID_TAKEN')) throw error;
    }
    // From here on it is an app like any other, also if this save is refused.
    stored.value = await api.getAppContainer(newId);
    id.value = newId;
    newId = crypto.randomUUID();
    revision.base = stored.value.authoringRevision;
    elsewhere.value = '';
    return update(id.value, payload, revision.base);
  }

  /** The user decides between the draft and what somebody else has made of the app. */
  async function settle(): Promise<boolean> {
    const status = elsewhere.value || 'updated';
    const answer = await openDialog(ConflictResolutionModal, { status });
    if (answer === 'copy') return save({ asCopy: true });
    if (answer === 'overwrite') return save({ expected: revision.newer });
    if (answer === 'reload') {
      await load();
      if (failure.value) toast.error(t('apps.editor.loadFailed', { msg: failure.value }));
      return !failure.value;
    }
    if (answer !== 'discard') return false;
    owner.onClose();
    return true;
  }

  /** What is saved at once, beside the draft. */
  async function changeWorkflows(
    work: (appId: string, revision: string) => Promise<{ authoringRevision: string }>,
    done: string,
  ): Promise<void> {
    const answer = await change(
      () => work(id.value!, revision.base),
      msg => msg,
    );
    if (answer) {
      revision.base = answer.authoringRevision;
      toast.success(done);
      await look();
    } else if (elsewhere.value) await settle();
  }

  const workflows = computed((): AppWorkflow[] => {
    if (stored.value) return stored.value.workflows;
    return (draft.value?.jobs ?? []).map((jobId, index) => ({
      alias: aliasAt(index),
      title: owner.jobTitle(jobId),
      isDefault: index === 0,
      sourceJobId: jobId,
    }));
  });
  const platform = computed(() => stored.value?.currentPlatform ?? machine.value);

  void load();
  return reactive({
    id,
    draft,
    stored,
    failure,
    elsewhere,
    isSaving,
    isDirty,
    jsonText,
    workflows,
    platform,
    load,
    look,
    save,
    settle,
    changeWorkflows,
  });
}

export type Container = ReturnType<typeof useContainer>;
