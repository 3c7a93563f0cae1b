import { type Ref, ref } from 'vue';
import { type Entry, guardKeyboard } from '../../shared/keyboard/keyboardGuard.ts';
import { isField } from '../../shared/keyboard/writingPause.ts';
import { isUserIn } from './around.ts';

/** Honest pages, too, put the cursor into their field where the user is elsewhere, but not again and again. */
const TRIES = 2;

/**
 * Leaves the keyboard to the user, who brings it into the page of an app by a click, the Tab key or opening the app. A page
 * that doesn't let go of it is drawn no more: then none of its fields can have it. Its window still can, and if it takes it
 * even so, the page has to go. Both happen before anything else, as each moment is a key.
 */
export function usePageKeyboard(area: Ref<HTMLElement | null>, onUsed = () => {}, lookMs?: number) {
  let tries = 0;
  let barred: HTMLElement | null = null;
  /** What has become of the page. */
  const state = ref<'there' | 'barred' | 'gone'>('there');

  async function isUsers({ frame, from, isTab, isReturn, isWriting }: Entry): Promise<boolean> {
    const isSeen = frame.checkVisibility({ visibilityProperty: true, opacityProperty: true });
    const wasWriting = isField(from);
    const mayBeUser = isSeen && !(wasWriting && (isReturn || isWriting));
    const isUser = isSeen && (isTab || (mayBeUser && (await isUserIn(frame as HTMLIFrameElement))));
    if (isUser) onUsed();
    const isFree = isUser || (isSeen && !wasWriting);
    if (isFree) tries = 0;
    else bar(frame, isReturn);
    return isFree;
  }

  function bar(frame: HTMLElement, isReturn: boolean): void {
    tries = isReturn ? Math.max(tries, TRIES) + 1 : tries + 1;
    if (tries <= TRIES) return;
    if (barred === frame) frame.remove();
    frame.style.display = 'none';
    barred = frame;
  }

  const tell = () => {
    if (barred) state.value = barred.isConnected ? 'barred' : 'gone';
  };
  guardKeyboard(area, isUsers, tell, lookMs);

  function letIn(): void {
    tries = 0;
    if (barred) barred.style.display = '';
    barred = null;
    state.value = 'there';
  }
  return { state, letIn };
}
