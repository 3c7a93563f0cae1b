import { computed, onBeforeUnmount, ref, shallowRef } from 'vue';
import type { EffectiveGrants } from '../../../server/shared/records/appPermissions.ts';
import type { PermissionMode } from '../../../server/shared/records/config.ts';
import type { WebPermission } from '../../shared/api/apps.ts';
import { api } from '../../shared/api/index.ts';
import { useMiniAppStore } from '../../shared/stores/miniApp.ts';
import { useToast } from '../../shared/toast.ts';

const SAVED_MS = 3000;

/** What the open app may do. Each change is saved at once; a control that was refused goes back. */
export function usePermissions(appId: string, onFailed: () => void) {
  const { toast } = useToast();
  const miniApp = useMiniAppStore();
  const app = computed(() => (miniApp.session?.app.id === appId ? miniApp.session.app : null));
  const granted = computed<Partial<EffectiveGrants>>(() => app.value?.granted ?? {});
  /** What its web pages may do; null until that was read. */
  const pages = shallowRef<WebPermission[] | null>(null);

  const places = shallowRef<Record<string, string>>({});

  interface Answer {
    granted: EffectiveGrants;
    permissions?: WebPermission[];
    places?: Record<string, string>;
  }
  function take(answer: Answer): void {
    const { session } = miniApp;
    const isOther = reachOf(answer.granted) !== reachOf(granted.value);
    if (app.value) app.value.granted = answer.granted;
    // Its page may have said that it isn't allowed yet.
    if (app.value && session && isOther) session.programsRevision += 1;
    if (answer.places) places.value = answer.places;
    if (answer.permissions) pages.value = answer.permissions;
  }

  /** The one that is being saved, as the user wants it. */
  const change = shallowRef<{ id: string; value: unknown } | null>(null);
  const isSaved = ref(false);
  let timer: ReturnType<typeof setTimeout> | undefined;
  onBeforeUnmount(() => clearTimeout(timer));

  async function save(id: string, value: unknown, request: () => Promise<Parameters<typeof take>[0]>) {
    clearTimeout(timer);
    isSaved.value = false;
    change.value = { id, value };
    try {
      take(await request());
      isSaved.value = true;
      timer = setTimeout(() => {
        isSaved.value = false;
      }, SAVED_MS);
    } catch (error) {
      toast.error((error as Error).message);
    } finally {
      change.value = null;
    }
  }

  api.getAppWebPermissions(appId).then(take, (error: Error) => {
    toast.error(error.message);
    onFailed();
  });

  return {
    app,
    granted,
    pages,
    places,
    isSaved,
    isSaving: computed(() => change.value !== null),
    /** What a control shows. */
    shown: <Value>(id: string, value: Value): Value =>
      change.value?.id === id ? (change.value.value as Value) : value,
    /** `value` is what the control shows, where that isn't what is sent. */
    allow: (id: string, grant: unknown, value = grant) =>
      save(id, value, () => api.allowApp(appId, { [id]: grant })),
    allowPages: (id: string, mode: PermissionMode) =>
      save(id, mode, () => api.setAppWebPermission(appId, id, mode)),
  };
}

/** What a page can reach is settled when it loads. */
const reachOf = ({ network, runtimeExternal }: Partial<EffectiveGrants>): string =>
  JSON.stringify([network, runtimeExternal]);
