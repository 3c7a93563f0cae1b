import { type Ref, ref } from 'vue';
import { type Entry, guardKeyboard } from '../../shared/keyboard/keyboardGuard.ts';
import { isField } from '../../shared/keyboard/writingPause.ts';
import { hearsOfChange } from './around.ts';
import { findClick, mayBeClick } from './findClick.ts';

/** Honest pages, too, put the cursor into their field where the user is elsewhere, but not again and again. */
const TRIES = 2;

/** Meanwhile the user may type into another page, from where nobody hears of it. */
const PROOF_LOOK_MS = 15;

/**
 * Leaves the keyboard to the user, who brings it into the page of an app by a click, the Tab key or opening the app. A page
 * that doesn't let go of it is drawn no more: then none of its fields can have it. Its window still can, and if it takes it
 * even so, the page has to go. Both happen before anything else, as each moment is a key.
 */
export function usePageKeyboard(area: Ref<HTMLElement | null>, onUsed = () => {}, isProof = false) {
  let tries = 0;
  let barred: HTMLElement | null = null;
  /** It knows that it is drawn no more, or nobody has typed anything there that would be lost. */
  let isWarned = false;
  /** The user has gone there, as was found out too late. */
  let awaited: HTMLElement | null = null;
  /** What has become of the page. */
  const state = ref<'there' | 'barred' | 'gone'>('there');

  async function isUsers(entry: Entry): Promise<boolean> {
    const { frame, from, isTab, isReturn, isWriting } = entry;
    const isSeen = frame.checkVisibility({ visibilityProperty: true, opacityProperty: true });
    const wasWriting = isField(from);
    const isFar = !mayBeClick(entry) || isReturn || isWriting;
    const click = isSeen && !isTab && frame !== awaited ? findClick(entry) : null;
    const isUser = isSeen && (!click || (!(wasWriting && isFar) && (await click.inTime)));
    awaited = null;
    if (isUser) onUsed();
    const isFree = isUser || (isSeen && !wasWriting);
    if (isFree) tries = 0;
    else {
      bar(frame, isReturn);
      void click?.ever.then(isClick => isClick && bring(frame, from));
    }
    return isFree;
  }

  function bar(frame: HTMLElement, isReturn: boolean): void {
    tries = isReturn ? Math.max(tries, TRIES) + 1 : tries + 1;
    if (tries <= TRIES) return;
    if (barred === frame) {
      if (isWarned) frame.remove();
      return;
    }
    frame.style.display = 'none';
    barred = frame;
    isWarned = isProof;
    void hearsOfChange(frame as HTMLIFrameElement).then(() => {
      isWarned = true;
    });
  }

  const tell = () => {
    if (barred) state.value = barred.isConnected ? 'barred' : 'gone';
  };
  guardKeyboard(area, isUsers, tell, isProof ? PROOF_LOOK_MS : undefined);

  /** Brings the user to the page in which they have clicked, unless they are somewhere else by now. */
  function bring(frame: HTMLElement, from: Element | null): void {
    if (!frame.isConnected || document.activeElement !== from) return;
    letIn();
    awaited = frame;
    frame.focus();
  }

  function letIn(): void {
    tries = 0;
    if (barred) barred.style.display = '';
    barred = null;
    state.value = 'there';
  }
  return { state, letIn };
}
