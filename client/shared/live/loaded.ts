import { onScopeDispose, type Ref, ref, type ShallowRef, shallowRef, watch } from 'vue';
import { sseBus } from './liveEvents.ts';
import { paced } from './paced.ts';
import { sharedRead } from './sharedRead.ts';
import { whileShown } from './whileShown.ts';

const PAUSE_MS = 300;

/** Something of the backend's that a screen shows, and follows. */
export interface Loaded<Content> {
  /** Null until the backend has answered; then it stays until there is something newer. */
  content: Readonly<ShallowRef<Content | null>>;
  /** Why the last load failed; empty when it went well. Then `NotLoaded` is shown, unless there is older content. */
  failure: Readonly<Ref<string>>;
  /** Reads it again, as when it has changed; however often this is called meanwhile, one more read follows. */
  load: () => Promise<void>;
  /** The same for live events, which may come by the dozen: the first one counts at once, the others a little later. */
  loadSoon: () => void;
}

/**
 * What a screen loads: what is asked for while it is hidden is loaded when it is shown again. Each screen has one of these,
 * for its components and stores.
 */
export function loadsOfScreen() {
  const isShown = ref(false);

  /** To be called by the screen itself. */
  function loadWhileShown(): void {
    whileShown(() => {
      isShown.value = true;
      return () => {
        isShown.value = false;
      };
    });
  }

  /**
   * Loads what belongs to `subject`, such as the id of what is open: another one begins with nothing, and null has nothing.
   * An answer about an earlier subject, or to an earlier question, is dropped.
   */
  function loaded<Subject extends string | true, Content>(
    subject: () => Subject | null,
    read: (subject: Subject) => Promise<Content>,
  ): Loaded<Content> {
    const content = shallowRef<Content | null>(null);
    const failure = ref('');
    let isMissed = false;

    const readSubject = sharedRead(
      async () => {
        const own = subject();
        return { own, answer: own === null ? null : await read(own) };
      },
      ({ own, answer }) => {
        if (own !== subject()) return;
        content.value = answer;
        failure.value = '';
      },
    );

    async function load(): Promise<void> {
      isMissed = !isShown.value;
      if (isMissed) return;
      await readSubject().catch(error => {
        failure.value = (error as Error).message;
      });
    }

    watch(
      subject,
      () => {
        content.value = null;
        failure.value = '';
        void load();
      },
      { immediate: true, flush: 'sync' },
    );
    watch(isShown, isNowShown => {
      if (isNowShown && isMissed) void load();
    });
    const reload = () => void load();
    sseBus.onReconnected(reload);
    onScopeDispose(() => sseBus.offReconnected(reload));

    return { content, failure, load, loadSoon: paced(load, PAUSE_MS) };
  }

  return { isShown, loadWhileShown, loaded };
}
