// What is started as the desktop application.
import { app } from 'electron';

// The backend's modules read them when they are loaded, in this process and in its own.
process.env.VANTREL_DESKTOP = '1';
if (app.isPackaged) process.env.VANTREL_ENV = 'production';

if (app.requestSingleInstanceLock()) {
  void import('./shell.ts').then(({ run }) => run());
} else {
  console.log('[Shell] Another instance is running; it comes forward.');
  app.quit();
  process.exit(0);
}
