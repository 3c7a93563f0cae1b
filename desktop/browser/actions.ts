import { lstatSync, realpathSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { atMost } from '../../server/shared/atMost.ts';
import { isNoSuchFile } from '../../server/shared/isNoSuchFile.ts';
import type { ActRequest } from '../../server/shared/records/browser.ts';
import {
  buildActionScript,
  buildElementScript,
  buildGuardScript,
  buildMetScript,
  buildTypedScript,
  fill,
  hasArrived,
  NOT_TYPED,
} from '../../server/shared/rules/pageControl/index.ts';
import { runScript, type Send } from './debugging.ts';
import { BrowserActionError } from './failure.ts';

/** A page that shows a box answers no input before somebody has closed it. */
const BOX_MS = 1000;
const MOVING_MS = 50;
const MOST_LOOKS = 20;
const MOST_TRIES = 3;
const MOST_FILES = 20;
const LONGEST_TEXT = 10_000;

const invalid = (message: string) => new BrowserActionError('INVALID_ACTION', message);
const isText = (value: unknown, longest: number) => typeof value === 'string' && value.length <= longest;
const isIndex = (value: unknown) => Number.isInteger(value) && (value as number) >= 0;

/** Clicks, types or presses Enter, as if the user did it. A slider is left to whoever can move it for some time. */
export async function executeAction(
  send: Send,
  action: ActRequest,
): Promise<{ done: true } | { isSlider: true }> {
  if (!['click', 'type', 'enter'].includes(action.action)) throw invalid('不支持的浏览器动作');
  checkTarget(action);
  if (action.action === 'type' && !isText(action.text, LONGEST_TEXT)) throw invalid('输入文本无效');
  if (action.action === 'click') return click(send, action);
  if (action.action === 'enter') return pressEnter(send, action);
  const { isFilled, isBare, isSlider, isContested } = await prepare(send, action);
  if (isSlider) return { isSlider };
  if (isContested) await typeByScript(send, action);
  else if (!isFilled) await type(send, action, isBare);
  return { done: true };
}

/** What the page has found out and done for an act. */
interface Prepared {
  point?: { x: number; y: number };
  /** Where it is now, it won't stay. */
  isMoving?: boolean;
  isSlider?: true;
  /** A list or a date, which has its value already. */
  isFilled?: true;
  /** There is nothing to select: it is empty, or an editor keeps its text elsewhere. */
  isBare?: boolean;
  /** Others on the page may take the keyboard, and with it what is typed. */
  isContested?: true;
}

/** What moves, or had to be scrolled to, is aimed at once it stands still, and with it the lists that lie over it. */
async function prepare(send: Send, action: ActRequest): Promise<Prepared> {
  const look = (isInView: boolean) => runScript<Prepared>(send, buildGuardScript(action, isInView));
  let known = await look(false);
  let hasScrolled = false;
  for (let looks = 0; known.isMoving && looks < MOST_LOOKS; looks++) {
    hasScrolled ||= !known.point;
    await sleep(MOVING_MS);
    const next = await look(hasScrolled);
    const isStill = next.point && next.point.x === known.point?.x && next.point.y === known.point.y;
    known = { ...next, isMoving: !isStill };
  }
  return known;
}

function checkTarget({ action, index, ...guards }: ActRequest): void {
  const isAimed = action !== 'enter' || index !== undefined;
  if (isAimed && !Number.isInteger(index)) throw invalid('动作需要有效元素');
  if (isAimed && !isIndex(index)) throw invalid('动作元素无效');
  const { expectedFingerprint, expectedVersion, expectedUrl } = guards;
  if (!isText(expectedFingerprint ?? '', 300)) throw invalid('动作指纹无效');
  if (!isText(expectedVersion ?? '', 100)) throw invalid('动作版本无效');
  if (!isText(expectedUrl ?? '', 2048)) throw invalid('动作页面无效');
}

/** What has moved away in the last moment is aimed at anew. */
async function click(send: Send, action: ActRequest): Promise<{ done: true }> {
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    const { point } = await prepare(send, action);
    if (await pressMouse(send, point!)) return { done: true };
  }
  throw stale();
}

async function pressMouse(send: Send, point: { x: number; y: number }): Promise<boolean> {
  const mouse = (type: string, more: object = {}) =>
    send('Input.dispatchMouseEvent', { type, ...point, ...more });
  const button = { button: 'left', clickCount: 1 };
  const movedAt = Date.now();
  await mouse('mouseMoved');
  // By now, something else may stand there.
  if (Date.now() - movedAt > BOX_MS) {
    throw new BrowserActionError('PAGE_BUSY', '页面没有及时响应，操作未执行');
  }
  const clicked = mouse('mousePressed', { ...button, buttons: 1 }).then(() =>
    mouse('mouseReleased', { ...button, buttons: 0 }),
  );
  return hasMet(send, clicked);
}

/** The page may have changed in the last moment: then it has kept the input from what stands there now. */
async function hasMet(send: Send, input: Promise<unknown>): Promise<boolean> {
  let isMet = true;
  const look = async () => {
    await input;
    // After the last click or key, another page may be there.
    isMet = await runScript<boolean>(send, buildMetScript()).catch(() => true);
  };
  await untilBox(look());
  return isMet;
}
const stale = () => new BrowserActionError('STALE_ELEMENT', '目标元素已变化，请重新快照');

const untilBox = (input: Promise<unknown>) => atMost(BOX_MS, input);

/** What has lost the keyboard in the last moment gets it again, or the key from a script. */
async function pressEnter(send: Send, action: ActRequest): Promise<{ done: true }> {
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    await prepare(send, action);
    if (await hasMet(send, press(send, ENTER))) return { done: true };
  }
  if (action.index === undefined) throw stale();
  return runScript(send, buildActionScript(action));
}

interface Key {
  name: 'Enter' | 'Backspace';
  code: number;
  macCode: number;
  text?: string;
}
const BACKSPACE: Key = { name: 'Backspace', code: 8, macCode: 51 };
/** Without its text it would send no form. */
const ENTER: Key = { name: 'Enter', code: 13, macCode: 36, text: '\r' };

async function press(send: Send, { name, code, macCode, text }: Key): Promise<void> {
  const key = {
    key: name,
    code: name,
    windowsVirtualKeyCode: code,
    ...(process.platform === 'darwin' && { nativeVirtualKeyCode: macCode }),
  };
  const pressed = send('Input.dispatchKeyEvent', { type: 'keyDown', ...key, ...(text && { text }) }).then(
    () => send('Input.dispatchKeyEvent', { type: 'keyUp', ...key }),
  );
  await untilBox(pressed);
}

/** Editors that draw their text themselves have a selection of their own. */
async function selectAll(send: Send): Promise<void> {
  const modifiers = process.platform === 'darwin' ? 4 : 2;
  const key = { key: 'a', code: 'KeyA', windowsVirtualKeyCode: 65, modifiers };
  const pressed = send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key }).then(() =>
    send('Input.dispatchKeyEvent', { type: 'keyUp', ...key }),
  );
  await untilBox(pressed);
}

/** What was in the field is selected, so that it goes. */
async function type(send: Send, action: ActRequest, isBare = false): Promise<void> {
  if (isBare) await selectAll(send);
  if (action.text) await untilBox(insert(send, action.text));
  else await press(send, BACKSPACE);
  if (await hasArrived(() => runScript<boolean>(send, buildTypedScript(action)))) return;
  throw new BrowserActionError('TYPE_NOT_APPLIED', NOT_TYPED);
}

/** The page has been compared with its snapshot already; with the focus, a field may be named otherwise. */
async function typeByScript(send: Send, { index, text }: ActRequest): Promise<void> {
  const { fault } = await fill(script => runScript(send, script), { action: 'type', index, text });
  if (fault) throw new BrowserActionError('TYPE_NOT_APPLIED', fault);
}

/** Keyboards on a screen tell no more than that there was a key. Some pages look at a field only then. */
async function insert(send: Send, text: string): Promise<void> {
  const key = { key: 'Unidentified', windowsVirtualKeyCode: 229 };
  await send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key });
  await send('Input.insertText', { text });
  await send('Input.dispatchKeyEvent', { type: 'keyUp', ...key });
}

/** Puts files into a file input, as if the user had chosen them. */
export async function uploadFiles(
  send: Send,
  action: ActRequest,
): Promise<{ files_selected: true; count: number }> {
  const { files } = action;
  const isWhole = action.action === 'upload' && isIndex(action.index) && Array.isArray(files);
  if (!isWhole || files.length === 0 || files.length > MOST_FILES) throw invalid('上传动作无效');
  checkTarget(action);
  for (const file of files) checkFile(file);
  await runScript(send, buildGuardScript(action));
  const { result } = await send('Runtime.evaluate', { expression: buildElementScript(action) });
  if (!result?.objectId) throw new BrowserActionError('ELEMENT_NOT_FOUND', '文件输入框不存在，请重新快照');
  await send('DOM.setFileInputFiles', { files, objectId: result.objectId });
  return { files_selected: true, count: files.length };
}

/** The backend has found the real path already: if it is another one now, somebody has changed it meanwhile. */
function checkFile(path: string): void {
  if (typeof path !== 'string' || !isAbsolute(path)) {
    throw new BrowserActionError('UPLOAD_PATH_NOT_ABSOLUTE', '上传必须使用绝对路径');
  }
  const changed = (message: string) => new BrowserActionError('UPLOAD_FILE_CHANGED', message);
  try {
    if (realpathSync(path) !== path) throw changed('上传文件路径在校验后发生变化，请重新选择');
    if (!lstatSync(path).isFile()) {
      throw new BrowserActionError('UPLOAD_FILE_NOT_REGULAR', '上传目标必须是普通文件');
    }
  } catch (error) {
    if (error instanceof BrowserActionError) throw error;
    throw isNoSuchFile(error)
      ? changed('上传文件在校验后消失或链接目标已变化，请重新选择')
      : new BrowserActionError('UPLOAD_FILE_INVALID', '上传文件无效或无法读取，请重新选择');
  }
}
