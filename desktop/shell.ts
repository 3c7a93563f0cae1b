import { app, dialog, session } from 'electron';
import { followLanguages, t } from '../server/i18n/index.ts';
import { explainStartFailure } from '../server/lifecycle/startFailure.ts';
import { initDb } from '../server/models/db.ts';
import { messageOf } from '../server/shared/messageOf.ts';
import { addApiKey } from './apiKey.ts';
import { startServer, stopServer } from './backend.ts';
import { currentBranding, takeBrand } from './brand.ts';
import { answerPage } from './bridge.ts';
import { API_KEY } from './config.ts';
import { startMenus } from './menu/index.ts';
import { watchBranding } from './rebrand.ts';
import { closeSplashWindow, createSplashWindow } from './splash.ts';
import { createTray } from './tray.ts';
import { hasUnsavedEdits, mayLoseEdits } from './unsaved.ts';
import { installAndStart, scheduleAutoCheck } from './updates/index.ts';
import { createWindow, endWindow, getWindow, openWindow, prepareWindow, showWindow } from './window.ts';

let isQuitting = false;
let isPrepared = false;
/** The user has opened it again while it was ending. */
let isWantedAgain = false;

/** Starts the application. Each step relies on the ones before it. */
export async function run(): Promise<void> {
  followSystem();
  answerPage();
  await app.whenReady();
  followLanguages(app.getLocale());
  try {
    await takeBrand();
    createSplashWindow();
    const starting = startServer(endAfterBackend);
    prepareWindow();
    const port = await starting;
    if (isQuitting) return;
    if (API_KEY) addApiKey(session.defaultSession, port, API_KEY);
    createWindow();
    openDatabase();
    createTray();
    startMenus();
    watchBranding();
    scheduleAutoCheck();
  } catch (error) {
    closeSplashWindow();
    // The user has ended it before it was ready.
    if (isQuitting) return;
    console.error('[Shell] Startup failed', error);
    const { title } = currentBranding();
    dialog.showErrorBox(t('start.failed', { title }), explainStartFailure(error) ?? messageOf(error));
    app.quit();
  }
}

function followSystem(): void {
  app.on('second-instance', () => {
    isWantedAgain = isQuitting;
    showWindow();
  });
  app.on('activate', openWindow);
  // It goes on in the tray.
  app.on('window-all-closed', () => {});
  app.on('before-quit', event => {
    if (isPrepared) return;
    event.preventDefault();
    if (!isQuitting) void prepareQuit();
    isQuitting = true;
  });
}

/** Only for updates, which speak to the company's server as its member. The backend has brought it up to date. */
function openDatabase(): void {
  try {
    initDb();
  } catch (error) {
    console.warn('[Shell] The database could not be opened:', error);
  }
}

function endAfterBackend(code: number): void {
  if (isQuitting) return;
  console.error(`[Shell] The backend has ended by itself (${code})`);
  dialog.showErrorBox(currentBranding().title, t('start.backendEnded'));
  app.quit();
}

/** A window with unsaved edits comes to the front, and the user decides. */
async function mayQuit(): Promise<boolean> {
  const window = getWindow();
  if (!window || !(await hasUnsavedEdits(window))) return true;
  showWindow();
  const answer = await mayLoseEdits(window);
  // Whoever has opened it again meanwhile has found the question.
  isWantedAgain = false;
  return answer;
}

/** Updates are installed where the application quits by itself, so in the end it is asked to do that. */
async function prepareQuit(): Promise<void> {
  if (!(await mayQuit())) {
    isQuitting = false;
    return;
  }
  // The backend waits two seconds for pages that still follow it.
  await endWindow();
  await stopServer();
  isPrepared = true;
  if (isWantedAgain && !(await installAndStart())) app.relaunch();
  app.quit();
}
