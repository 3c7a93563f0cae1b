import { type BrowserWindow, dialog } from 'electron';
import { t } from '../server/i18n/index.ts';
import { atMost } from '../server/shared/atMost.ts';

/** A page that hangs keeps nobody from quitting. */
const PATIENCE_MS = 1000;
/** The page objects to this as it does to its real end, but nothing happens yet. */
const WOULD_OBJECT = "!dispatchEvent(new Event('beforeunload', { cancelable: true }))";
const LEAVE = 0;

const question = () => ({
  type: 'warning' as const,
  title: t('unsaved.title'),
  message: t('unsaved.title'),
  detail: t('unsaved.message'),
  buttons: [t('unsaved.leave'), t('unsaved.stay')],
  defaultId: 1,
  cancelId: 1,
});

export async function hasUnsavedEdits({ webContents }: BrowserWindow): Promise<boolean> {
  let answer = false;
  const asked = webContents.executeJavaScript(WOULD_OBJECT).then(objects => {
    answer = objects === true;
  });
  await atMost(
    PATIENCE_MS,
    asked.catch(() => {}),
  );
  return answer;
}

/** Whether the user lets a page go with its unsaved edits. */
export const mayLoseEdits = async (window: BrowserWindow): Promise<boolean> =>
  (await dialog.showMessageBox(window, question())).response === LEAVE;

/** The same where the page waits for the answer. */
export const mayLoseEditsNow = (window: BrowserWindow): boolean =>
  dialog.showMessageBoxSync(window, question()) === LEAVE;
