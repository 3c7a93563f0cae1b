import type { ActRequest, ReadRequest, WaitRequest } from '../../records/browser.ts';
import act from './scripts/act.js?raw';
import guard from './scripts/guard.js?raw';
import key from './scripts/key.js?raw';
import aim from './scripts/library/aim.js?raw';
import cards from './scripts/library/cards.js?raw';
import changes from './scripts/library/changes.js?raw';
import counting from './scripts/library/counting.js?raw';
import elements from './scripts/library/elements.js?raw';
import fields from './scripts/library/fields.js?raw';
import hands from './scripts/library/hands.js?raw';
import labels from './scripts/library/labels.js?raw';
import records from './scripts/library/records.js?raw';
import running from './scripts/library/running.js?raw';
import sayings from './scripts/library/sayings.js?raw';
import shield from './scripts/library/shield.js?raw';
import texts from './scripts/library/texts.js?raw';
import way from './scripts/library/way.js?raw';
import probe from './scripts/probe.js?raw';
import read from './scripts/read.js?raw';
import scroll from './scripts/scroll.js?raw';
import snapshot from './scripts/snapshot.js?raw';
import typed from './scripts/typed.js?raw';
import wait from './scripts/wait.js?raw';
import { SENSITIVE_WORDS } from './sensitiveWords.ts';

/**
 * Scripts for controlled web pages. They are plain text, as bundlers would give their helpers other names, and each
 * answers an envelope: an engine tells nothing of what a script throws.
 */
export type ScriptAnswer<Value> = { value: Value } | { error: { code: string; message: string } };

/** The formatter ends each of the functions with a semicolon. */
const functionIn = (text: string) => text.trim().replace(/;$/, '');

const LIBRARY = [
  way,
  texts,
  hands,
  elements,
  labels,
  sayings,
  running,
  counting,
  cards,
  records,
  changes,
  aim,
  shield,
  fields,
];
/** What all scripts share; each part finds the others' functions in `page`, when it is run. */
const PAGE_CONTROL_PRELUDE = `(page => Object.assign(page, ${LIBRARY.map(
  part => `(${functionIn(part)})(page)`,
).join(', ')}))({ sensitiveWords: ${JSON.stringify(SENSITIVE_WORDS)} })`;

/** A script that can't tell yet whether something only counts on looks again, for a while. */
const PATIENCE_MS = 3000;
const PAUSE_MS = 40;

const build = (script: string, request: object) => `(() => {
  const run = () => {
    const page = ${PAGE_CONTROL_PRELUDE};
    try {
      return { answer: { value: (${functionIn(script)})(page, ${JSON.stringify(request)}) } };
    } catch (error) {
      const { code = 'EXECUTION_FAILED', message } = error;
      return { answer: { error: { code, message } }, isUnsure: page.isUnsure };
    }
  };
  const lookAgain = async end => {
    await new Promise(done => setTimeout(done, ${PAUSE_MS}));
    const { answer, isUnsure } = run();
    return isUnsure && Date.now() < end ? lookAgain(end) : answer;
  };
  const { answer, isUnsure } = run();
  return isUnsure ? lookAgain(Date.now() + ${PATIENCE_MS}) : answer;
})()`;

/** What of its elements a snapshot lists. */
export interface SnapshotFilter {
  text?: string;
  role?: string;
}

/**
 * Also lists hidden file inputs, into which files can be put all the same. `isWary` of buttons without words, it counts
 * them as those that change something.
 */
export const buildUploadAwareSnapshotScript = ({ text, role }: SnapshotFilter = {}, isWary = false) =>
  build(snapshot, { text, role, withUploads: true, isWary });
export const buildReadScript = (request: ReadRequest) => build(read, request);
export const buildWaitScript = (request: Partial<WaitRequest>) => build(wait, request);
export const buildProbeScript = (request: ActRequest) => build(probe, request);

/** A busy page gets to a script when it is free again: by then, its agent has heard that nothing was done. */
const BEGIN_MS = 8500;
const withLimit = (request: ActRequest) => ({ ...request, beginBefore: Date.now() + BEGIN_MS });

export function buildActionScript(request: ActRequest): string {
  const { action } = request;
  if (action === 'scroll') return build(scroll, withLimit(request));
  if (['click', 'type', 'enter', 'navigate'].includes(action)) return build(act, withLimit(request));
  throw new Error(`未知浏览器动作: ${action}`);
}

/** Checks a page and makes it ready for trusted input. What `isInView` has been scrolled to, and is clicked where it is. */
export const buildGuardScript = (request: ActRequest, isInView = false) =>
  build(guard, { ...withLimit(request), isInView });
/** Whether a click or a key has got to the element for which it was meant. */
export const buildMetScript = () => build('page => page.hasMet()', {});
/** Whether a text has arrived. */
export const buildTypedScript = ({ index, selector, text }: ActRequest) =>
  build(typed, { index, selector, text });
/** Where a slider stands that is drawn by its page. */
export const buildSliderScript = ({ index, selector }: ActRequest) =>
  build(`(page, request) => Number(page.findElement(request)?.getAttribute('aria-valuenow'))`, {
    index,
    selector,
  });
/** Comes a moment before a text: with the focus, some pages draw a field anew, and editors look at what is selected. */
export const buildFocusScript = ({ index, selector }: ActRequest) =>
  build(
    `(page, request) => {
      const element = page.findElement(request);
      element?.focus();
      if (element?.isContentEditable) element.ownerDocument.getSelection().selectAllChildren(element);
    }`,
    { index, selector },
  );
export type SliderKey = 'ArrowLeft' | 'ArrowRight';
/** Presses a key on an element, and nowhere else. */
export const buildKeyScript = ({ index, selector }: ActRequest, name: SliderKey, times: number) =>
  `(async () => ({ value: await (${build(key, { index, selector, name, times })}).value }))()`;
/** Gives the element itself, to whoever can hold it. */
export const buildElementScript = ({ index }: ActRequest) =>
  `${PAGE_CONTROL_PRELUDE}.findElement(${JSON.stringify({ index })})`;
