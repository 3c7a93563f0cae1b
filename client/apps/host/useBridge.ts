import { onBeforeUnmount, shallowRef } from 'vue';
import type { PageFault, RenderStatus } from '../../../server/shared/records/appBridge.ts';
import type { AppCheck, AppRecord, PageFinding } from '../../../server/shared/records/apps.ts';
import { createAppBridgeHost } from './bridge/index.ts';
import type { Wish } from './bridge/page.ts';

/** Gives the page in a frame what its app may have, and puts to the user what it wishes beyond that. */
export function useBridge(
  app: () => AppRecord,
  onUiStatus: (status: Partial<RenderStatus>) => void,
  /** Nobody looks at the page who could answer. */
  isUnseen = false,
) {
  const question = shallowRef<{ wish: Wish; answer: (isAllowed: boolean) => void } | null>(null);
  let host: ReturnType<typeof createAppBridgeHost> | null = null;

  /** One at a time; whoever asks meanwhile is refused. */
  function askUser(wish: Wish): Promise<boolean> {
    if (question.value || isUnseen) return Promise.resolve(false);
    return new Promise(resolve => {
      question.value = { wish, answer: resolve };
    });
  }

  function answer(isAllowed: boolean): void {
    question.value?.answer(isAllowed);
    question.value = null;
  }

  function serve(frame: HTMLIFrameElement | null): void {
    host?.destroy();
    const hooks = { askUser, isUnseen, onDocumentChange: () => answer(false), onUiStatus };
    host = frame && createAppBridgeHost(frame, app, hooks);
  }
  onBeforeUnmount(() => host?.destroy());

  const look = async (checks: AppCheck[]): Promise<PageFinding[]> => host!.look(checks);
  const inspect = async (): Promise<PageFault[]> => host?.inspect() ?? [];
  const isTyped = async (): Promise<boolean | undefined> => host?.isTyped();
  return { question, answer, serve, look, inspect, isTyped };
}
