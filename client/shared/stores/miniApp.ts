import { defineStore } from 'pinia';
import { computed, ref, watch } from 'vue';
import type { AppRecord } from '../../../server/shared/records/apps.ts';
import { api, type RequestError } from '../api/index.ts';
import { translate as t } from '../i18n.ts';
import { liveConnection } from '../live/liveConnection.ts';
import { sseBus } from '../live/liveEvents.ts';
import { sharedRead } from '../live/sharedRead.ts';
import { useNavigation } from './navigation.ts';
import { useSettingsStore } from './settings/index.ts';

/** The app that the workbench shows. */
interface MiniAppSession {
  app: AppRecord;
  /** False while the user looks at the list: its page goes on, out of sight. */
  presented: boolean;
  /** Under which an agent waits for it to be open; empty when none does. */
  openId: string;
  /** The same for who wants to know what its page is like. */
  proofId: string;
  /** Counts what its author has changed since it was opened: each time its page is loaded anew. */
  contentRevision: number;
  /** The same for what its page works with: that may stay as it is. */
  programsRevision: number;
  /** The user has opened it, or has worked in it. */
  isUsed: boolean;
  /** Agents leave its page to the user. */
  isTakenOver: boolean;
}

/** What agents are told when their app isn't shown. */
const REFUSALS = {
  edited: '编辑器正在接管当前轻应用，请先关闭编辑器',
  taken: '编辑器预览正在接管应用界面',
  notFound: '轻应用功能未开启或应用 ID 无效',
  replaced: '打开请求已被更新的操作取代',
  closed: '轻应用已关闭',
};

export const useMiniAppStore = defineStore('miniApp', () => {
  const session = ref<MiniAppSession | null>(null);
  /** The app in the editor, null for a new one; undefined while the editor is closed. */
  const edited = ref<string | null>();
  const settings = useSettingsStore();
  const navigation = useNavigation();
  /** The newest request to show an app; an older one that is answered later counts no more. */
  let newest: { appId: string; isChanged?: boolean } | null = null;

  const refuse = (appId: string, openId: string, error: string) => {
    if (!openId) return;
    api.appOpenReady(appId, { openId, ok: false, error, page: { unseen: true } }).catch(() => {});
  };

  /** Shows an app: for the user, or for the agent that waits under `openId`. Answers false when something newer came between. */
  async function open(appId: string, openId = '', isProof = false): Promise<boolean> {
    const request: typeof newest = { appId };
    newest = request;
    try {
      // An agent or the user may be faster than the settings of a page that has just been opened.
      await settings.featuresRead();
      if (!settings.isFeatureEnabled('lightApp')) throw new Error(REFUSALS.notFound);
      if (edited.value !== undefined) throw new Error(REFUSALS.edited);
      if (openId) refuseWhileUsed(appId);
      const { app } = await api.getApp(appId);
      if (newest !== request) throw new Error(REFUSALS.replaced);
      if (openId) refuseWhileUsed(appId);
      show(app, openId, isProof);
      if (request.isChanged) void refresh({ isChanged: true });
      return true;
    } catch (error) {
      const isReplaced = newest !== request;
      refuse(appId, openId, isReplaced ? REFUSALS.replaced : (error as Error).message);
      if (isReplaced) return false;
      throw error;
    } finally {
      if (newest === request) newest = null;
    }
  }

  function show(app: AppRecord, openId: string, isProof: boolean): void {
    const now = session.value;
    if (now?.app.id === app.id) {
      // Whoever has just changed it asks for what it is now.
      takeOver(now, app, true);
      now.presented = true;
      now.isUsed ||= !openId;
      if (openId) now[isProof ? 'proofId' : 'openId'] = openId;
    } else {
      endSession();
      session.value = {
        app,
        presented: true,
        openId: isProof ? '' : openId,
        proofId: isProof ? openId : '',
        contentRevision: 0,
        programsRevision: 0,
        isUsed: !openId,
        isTakenOver: false,
      };
    }
    if (openId && !app.ui) {
      // There is nothing to wait for.
      api.appOpenReady(app.id, { openId, ok: true }).catch(() => {});
      acknowledgeOpen(openId);
    }
  }

  /** What the user has typed into a page would be gone. */
  function refuseWhileUsed(appId: string): void {
    const now = session.value;
    if (!now?.isUsed || !now.presented || now.app.id === appId) return;
    if (!now.app.ui && navigation.currentAppTab !== 'apps') return;
    throw new Error(t('apps.container.inUse', { title: now.app.title }));
  }

  /** The page and the programs stay the same objects while nothing in them has changed. */
  function takeOver(now: MiniAppSession, app: AppRecord, isChanged: boolean): void {
    const { ui, runtime } = now.app;
    if (isChanged && !isSame(pageOf(now.app), pageOf(app))) now.contentRevision += 1;
    else if (isChanged && !isSame(worksOf(now.app), worksOf(app))) now.programsRevision += 1;
    now.app = {
      ...app,
      ui: isSame(ui, app.ui) ? ui : app.ui,
      runtime: isSame(runtime, app.runtime) ? runtime : app.runtime,
    };
  }

  /** Names the shown page: with another one, everything begins anew. */
  const pageKey = computed(() => {
    const app = session.value?.app;
    return JSON.stringify([app?.id, app?.ui, app && isServed(app) && app.runtime]);
  });

  function endSession(why = REFUSALS.closed): void {
    const now = session.value;
    session.value = null;
    if (!now) return;
    refuse(now.app.id, now.openId, why);
    // Who only wants to know what it is like doesn't need the screen.
    if (now.proofId) proofs.value.push({ app: now.app, openId: now.proofId });
  }

  /** Back to the list. */
  function hide(): void {
    newest = null;
    if (session.value) session.value.presented = false;
  }

  /** Opens the editor, which shows the app itself. */
  function edit(appId: string | null): void {
    newest = null;
    endSession(REFUSALS.taken);
    edited.value = appId;
  }

  /** Shows what became of the app, if it is there. */
  async function endEditing(appId: string | null): Promise<void> {
    edited.value = undefined;
    if (appId) await open(appId);
  }

  function close(): void {
    newest = null;
    const now = session.value;
    if (now?.proofId) {
      refuse(now.app.id, now.proofId, REFUSALS.closed);
      now.proofId = '';
    }
    endSession();
  }

  function acknowledgeOpen(id: string): void {
    if (session.value?.openId === id) session.value.openId = '';
    if (session.value?.proofId === id) session.value.proofId = '';
  }

  let hasAuthorChanged = false;
  const readShown = sharedRead(
    async () => {
      const id = session.value?.app.id;
      return { id, answer: id && (await api.getApp(id).catch((error: RequestError) => error)) };
    },
    ({ id, answer }) => {
      const now = session.value;
      const isChanged = hasAuthorChanged;
      hasAuthorChanged = false;
      if (!now || !answer || now.app.id !== id) return;
      if (answer instanceof Error) {
        // It was deleted, or is a plain job again.
        if (answer.status === 404) close();
        return;
      }
      takeOver(now, answer.app, isChanged);
    },
  );

  /** Reads the shown app again; `isChanged` when its author has changed it. */
  function refresh({ isChanged }: { isChanged: boolean }): Promise<void> {
    hasAuthorChanged ||= isChanged;
    return readShown();
  }

  watch(
    () => settings.isFeatureEnabled('lightApp'),
    isEnabled => {
      // Another window may have switched them off: what is in the editor waits there.
      if (!isEnabled) close();
    },
  );

  /** Apps at whose pages somebody wants to look, without taking anything from the user. */
  const proofs = ref<{ app: AppRecord; openId: string }[]>([]);

  /** Shows an app to who wants to know what it is like: out of sight, if the user has another one, or works in this one. */
  async function prove(appId: string, openId: string): Promise<void> {
    const now = session.value;
    const isFree = !now || (now.app.id === appId ? !now.isUsed : !now.isUsed && !now.presented);
    if (edited.value === undefined && isFree) {
      await open(appId, openId, true);
      return;
    }
    try {
      const { app } = await api.getApp(appId);
      proofs.value.push({ app, openId });
    } catch (error) {
      refuse(appId, openId, (error as Error).message);
    }
  }
  function endProof(openId: string): void {
    proofs.value = proofs.value.filter(proof => proof.openId !== openId);
  }

  const connection = liveConnection(() =>
    sseBus.follow(
      {
        vnxapp_open: ({ appId, openId, isProof }) =>
          void (isProof ? prove : open)(appId, openId).catch(() => {}),
        app_updated: ({ appId }) => {
          if (appId === newest?.appId) newest.isChanged = true;
          if (appId === session.value?.app.id) void refresh({ isChanged: true });
        },
        app_deleted: ({ appId }) => {
          if (appId === newest?.appId) newest = null;
          if (appId === session.value?.app.id) close();
        },
      },
      { onReconnected: () => void refresh({ isChanged: false }) },
    ),
  );

  return {
    session,
    pageKey,
    proofs,
    endProof,
    edited,
    edit,
    endEditing,
    open,
    hide,
    close,
    acknowledgeOpen,
    ...connection,
  };
});

const isServed = ({ ui }: AppRecord): boolean => ui?.type === 'web' && ui.source === 'runtime';

/** What the page of an app is; with another title it goes on, and what was typed there stays. */
const pageOf = (app: AppRecord) => {
  const { ui, inputs, workflows, pageRevision } = app;
  return { ui, inputs, workflows, pageRevision, ...(isServed(app) && worksOf(app)) };
};

/** What it works with. */
const worksOf = ({ runtime, granted, externalResources, programsRevision }: AppRecord) => ({
  ...{ runtime, granted, programsRevision },
  // What is allowed stands among the grants, which the user may have changed here.
  bound: externalResources.map(({ id, bound }) => [id, bound]),
});

const isSame = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other);
