import { lstatSync, realpathSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { atMost } from '../../server/shared/atMost.ts';
import { isNoSuchFile } from '../../server/shared/isNoSuchFile.ts';
import type { ActRequest } from '../../server/shared/records/browser.ts';
import {
  buildElementScript,
  buildGuardScript,
  buildTypedScript,
} from '../../server/shared/rules/pageControl/index.ts';
import { prepareComposedPage } from './closedRoots.ts';
import { runScript, type Send } from './debugging.ts';
import { BrowserActionError } from './failure.ts';

/** A page that shows a box answers no input before somebody has closed it. */
const BOX_MS = 1000;
/** Some editors draw what was typed a moment later. */
const DRAWING_MS = [50, 200, 0];
const MOST_FILES = 20;
const LONGEST_TEXT = 10_000;

const invalid = (message: string) => new BrowserActionError('INVALID_ACTION', message);
const isText = (value: unknown, longest: number) => typeof value === 'string' && value.length <= longest;
const isIndex = (value: unknown) => Number.isInteger(value) && (value as number) >= 0;

/** Clicks, types or presses Enter, as if the user did it. */
export async function executeAction(send: Send, action: ActRequest): Promise<{ done: true }> {
  if (!['click', 'type', 'enter'].includes(action.action)) throw invalid('不支持的浏览器动作');
  checkTarget(action);
  if (action.action === 'type' && !isText(action.text, LONGEST_TEXT)) throw invalid('输入文本无效');
  await prepareComposedPage(send);
  const { point, isFilled, isBare } = await runScript<Prepared>(send, buildGuardScript(action));
  if (point) await click(send, point);
  if (action.action === 'enter') await press(send, ENTER);
  if (isBare) await selectAll(send);
  if (action.action === 'type' && !isFilled) await type(send, action);
  return { done: true };
}

/** What the page has found out and done for an act. */
interface Prepared {
  point?: { x: number; y: number };
  /** A list or a date, which has its value already. */
  isFilled?: true;
  /** There is nothing to select: it is empty, or an editor keeps its text elsewhere. */
  isBare?: boolean;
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

async function click(send: Send, point: { x: number; y: number }): Promise<void> {
  const mouse = (type: string, more: object = {}) =>
    send('Input.dispatchMouseEvent', { type, ...point, ...more });
  const button = { button: 'left', clickCount: 1 };
  await mouse('mouseMoved');
  const clicked = mouse('mousePressed', { ...button, buttons: 1 }).then(() =>
    mouse('mouseReleased', { ...button, buttons: 0 }),
  );
  await untilBox(clicked);
}

const untilBox = (input: Promise<unknown>) => atMost(BOX_MS, input);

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
async function type(send: Send, action: ActRequest): Promise<void> {
  if (action.text) await untilBox(send('Input.insertText', { text: action.text }));
  else await press(send, BACKSPACE);
  for (const patience of DRAWING_MS) {
    if (await runScript<boolean>(send, buildTypedScript(action))) return;
    await sleep(patience);
  }
  throw new BrowserActionError('TYPE_NOT_APPLIED', '文本未实际写入目标，请重新快照后重试');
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
  await prepareComposedPage(send);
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
