import { expect, test } from 'vitest';
import { startDesktop } from '../testing/desktop.ts';

test('the desktop application shows the workbench of its own backend', async () => {
  await using desktop = await startDesktop();
  const page = await desktop.workbench();
  await page.getByText('Healthy').waitFor();
  expect(await page.evaluate('desktopBridge.getVersion()')).toBe('0.1.0');
});
