/*
 * Checks how the menu language and the help address are resolved, then builds whole menus from one
 * shared state and reads them back by their labels. Entries are clicked directly, and mock actions
 * show what each click passes on. The mocks are shared and not reset between the tests, so a call
 * made in one still counts in the next.
 */
import { expect, test, vi } from 'vitest';
import {
  type AppMenuState,
  buildAppMenu,
  type MenuItemTemplate,
  resolveHelpDocsUrl,
  resolveMenuLocale,
} from './index.ts';

// Whatever starts with `zh` gives Chinese, so `zh-TW` ends at `zh-CN`; a system whose language is
// unknown gives Chinese too.
test.each([
  ['en-US', 'zh-CN', 'en-US'],
  ['system', 'zh-TW', 'zh-CN'],
  ['system', 'fr-FR', 'en-US'],
  ['system', undefined, 'zh-CN'],
])('the setting %s on a system that speaks %s gives %s', (setting, host, locale) => {
  expect(resolveMenuLocale(setting, host)).toBe(locale);
});

test.each([
  ['https://help.test/{locale}/a?l={locale}', 'https://help.test/zh/a?l=zh'],
  ['file:///etc/passwd', null],
  ['help', null],
  [null, null],
])('the online help of %s is %s', (configured, address) => {
  expect(resolveHelpDocsUrl('zh-CN', configured)).toBe(address);
});

const actions = {
  onNavigate: vi.fn(),
  onOpenAddress: vi.fn(),
  onOpenOfflineHelp: vi.fn(),
  onCopy: vi.fn(),
  onTheme: vi.fn(),
  onAccent: vi.fn(),
  onLocale: vi.fn(),
  onFeature: vi.fn(),
  onQuit: vi.fn(),
  onCheckUpdates: vi.fn(),
};
/**
 * No `accent` is given, so the mark at "Accent: Default" below comes from the fallback to
 * `indigo`.
 */
const state: AppMenuState = {
  platform: 'linux',
  theme: 'dark',
  locale: 'en-US',
  features: { lightApp: true },
  brandName: 'Acme',
  helpUrl: null,
  hasLocalGuide: false,
  logFile: '/data/server.log',
  serverPort: null,
};

/** Each entry by its labels, with its mark where it has one. */
const outline = (menu: MenuItemTemplate[], above = ''): string[] =>
  menu.flatMap(({ label = '-', checked, submenu = [] }) => [
    `${above}${label}${checked ? ' ✓' : ''}`,
    ...outline(submenu, `${above}${label}/`),
  ]);

/**
 * Follows the labels down one level at a time; a missing entry fails the test with its label
 * instead of an error about undefined.
 */
function find(menu: MenuItemTemplate[], ...path: string[]): MenuItemTemplate {
  const [label, ...rest] = path;
  const found = menu.find(item => item.label === label) ?? expect.fail(`no entry ${label}`);
  return rest.length > 0 ? find(found.submenu ?? [], ...rest) : found;
}

test('marks what is in force, and turns a feature the other way', () => {
  const menu = buildAppMenu(state, actions);
  expect(outline(menu).filter(line => line.endsWith('✓'))).toEqual([
    'Settings/Appearance/Dark ✓',
    'Settings/Appearance/Accent: Default ✓',
    'Settings/Language/English ✓',
    'Settings/Experimental/Mini Apps ✓',
  ]);
  // `lightApp` is on in the state, so the click has to ask for `false`.
  find(menu, 'Settings', 'Experimental', 'Mini Apps').click?.();
  expect(actions.onFeature).toHaveBeenCalledWith('lightApp', false);
  expect(find(menu, 'Help', 'Open in Browser').enabled).toBe(false);
  find(menu, 'Help', 'Online Documentation').click?.();
  expect(actions.onOpenOfflineHelp).toHaveBeenCalled();
});

test('the application menu of macOS carries the brand, and a guide shows once it is there', () => {
  const menu = buildAppMenu({ ...state, platform: 'darwin', locale: 'zh-CN', hasLocalGuide: true }, actions);
  expect(menu.map(({ label }) => label)).toEqual(['Acme', '设置', '编辑', '视图', '帮助']);
  expect(find(menu, 'Acme', '退出 Acme').role).toBe('quit');
  expect(find(menu, 'Acme', '设置…').accelerator).toBe('Command+,');
  find(menu, '帮助', '本地使用指南').click?.();
  expect(actions.onNavigate).toHaveBeenCalledWith('docs', { docId: 'guide' });
});
