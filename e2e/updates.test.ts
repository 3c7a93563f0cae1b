import { mkdtempDisposableSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ElectronApplication } from 'playwright-core';
import { expect, test } from 'vitest';
import { MEMBER, offerUpdate, startCompanyServer } from '../testing/companyServer.ts';
import { clickMenu, startDesktop, waitPatiently } from '../testing/desktop.ts';

const LATER = 1;

/** Answers the next box in place of the user, who would take what it suggests. */
const answerNextBox = (app: ElectronApplication, response: number) =>
  app.evaluate(({ dialog }, response) => {
    const { showMessageBox } = dialog;
    dialog.showMessageBox = async (...args: unknown[]) => {
      dialog.showMessageBox = showMessageBox;
      return { ...(await showMessageBox(...(args as [Electron.MessageBoxOptions]))), response };
    };
  }, response);

test('an update is offered, loaded from the company, and installed when the user quits', async () => {
  await using company = await startCompanyServer();
  const program = '#!/bin/sh\necho "$APPIMAGE_EXIT_AFTER_INSTALL" > "$0.log"\n';
  offerUpdate(company, '9.9.9', program);
  using folder = mkdtempDisposableSync(join(tmpdir(), 'vantrel-updates-'));
  const installed = join(folder.path, 'Vantrel.AppImage');
  writeFileSync(installed, 'the old version');
  writeFileSync(join(folder.path, 'member.json'), JSON.stringify({ ...MEMBER, server_url: company.url }));
  await using desktop = await startDesktop({
    env: {
      VANTREL_UPDATE_DEV_TEST: '1',
      VANTREL_ENTERPRISE_CONFIG: folder.path,
      APPIMAGE: installed,
      XDG_CACHE_HOME: folder.path,
    },
  });
  const { app } = desktop;
  const boxes = () =>
    [...desktop.output().matchAll(/^\[Box\] (.*)/gm)].map(([, firstLine]) => firstLine!.split('（')[0]);
  const hasShown = (count: number) => waitPatiently(() => boxes().length >= count);
  const check = () => clickMenu(app, 'menu', 'Help', 'Check for Updates…');

  await answerNextBox(app, LATER);
  await desktop.workbench();
  await hasShown(1);
  offerUpdate(company, '0.1.0', program);
  await check();
  await hasShown(2);
  company.routes['/api/updates/latest-linux.yml'] = (_req, res) => res.writeHead(503).end('Closed');
  await check();
  await hasShown(3);
  offerUpdate(company, '9.9.9', program);
  await check();
  await hasShown(5);
  await clickMenu(app, 'menu', 'Settings', 'Language', '中文');
  await clickMenu(app, 'menu', '帮助', '检查更新…');
  await hasShown(7);
  expect(boxes()).toEqual([
    'Update Available: Version 9.9.9 is available (current 0.1.0).',
    'Check for Updates: You are up to date (0.1.0).',
    'Update Check Failed: Could not check for updates: 503 Service Unavailable',
    'Update Available: Version 9.9.9 is available (current 0.1.0).',
    'Update Ready: Version 9.9.9 has been downloaded.',
    '发现新版本: 新版本 9.9.9 已发布',
    '更新已就绪: 新版本 9.9.9 已下载完成。',
  ]);

  expect(readFileSync(installed, 'utf8')).toBe('the old version');
  await app.close();
  expect(readFileSync(installed, 'utf8')).toBe(program);
  expect(readFileSync(`${installed}.log`, 'utf8')).toBe('true\n');
});
