/*
 * Runs the validator on whole manifests and page documents and compares the messages word for
 * word. The first test takes a table of manifests without a folder, the second gives layouts
 * straight to `validateUiSchema`, and the last writes a small package to a temporary folder to try
 * the checks that need files. Small builders supply a valid base, so that each case spells out
 * only what it is about.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { setLocale } from '../../../i18n/index.ts';
import { validateManifest, validateUiSchema } from './index.ts';

// The expected messages are Chinese, so the language has to be set before each test.
beforeEach(() => setLocale('zh-CN'));

/**
 * The fields come last and replace the defaults: a row that passes `app` replaces the whole of it,
 * title included.
 */
const manifest = (fields: object = {}) => ({
  format: 'vantrel-app',
  formatVersion: 3,
  app: { id: 'app-1', title: 'Report' },
  ...fields,
});
/**
 * Here, too, later fields win: `type: 'composed'` replaces `web`, and `renderer: undefined` takes
 * the renderer away to provoke its message.
 */
const ui = (fields: object) =>
  manifest({ formatVersion: 5, ui: { type: 'web', renderer: 'iframe', ...fields } });
/**
 * Plain http and no network permission, so one declaration brings both an error and a warning.
 */
const remote = { source: 'remote', entry: 'http://example.org' };

// A row holds the manifest, its errors and, if there are some, its warnings. The order of messages
// counts, because arrays are compared as a whole. Some rows mark a boundary: `formatVersion: 6`
// only warns, `a..b` has allowed characters but is refused for its two dots, and `workflows: []`
// is an error although a manifest without `workflows` is none. The id `list` is used in both
// `checks` and `page` to show that they share one set of ids.
test.each<[unknown, string[], string[]?]>([
  [[], ['manifest: 必须是 JSON 对象']],
  [manifest(), []],
  [manifest({ formatVersion: 6 }), [], ['formatVersion 6 高于宿主支持的 5，部分能力可能不可用']],
  [manifest({ formatVersion: '5', verification: { checks: [] } }), ['manifest.formatVersion: 必须是整数']],
  [
    manifest({ formatVersion: 4, verification: {} }),
    [
      'manifest.formatVersion: 统一网页、多组件运行或交付检查声明必须使用 formatVersion 5',
      'manifest.verification: 必须是含 checks 数组的对象',
    ],
  ],
  [
    manifest({ app: { id: 'a..b', title: ' ', inputs: [{ key: ' ' }, { key: 'a', type: 'date' }] } }),
    [
      'manifest.app.id: 必需是安全的单段 ID（字母/数字/._-，不得含 ".."）',
      'manifest.app.title: 必需',
      'manifest.app.inputs[0]: 缺 key',
      'manifest.app.inputs[1].type: 必须是 text | textarea | select',
    ],
  ],
  [manifest({ workflows: [] }), ['manifest.workflows: 经典表单应用至少需要一个工作流']],
  [
    manifest({ workflows: [{ alias: 'wf-2' }, { alias: 'wf-2' }, { alias: '-a' }] }),
    [
      'manifest.workflows[1]: alias "wf-2" 重复',
      'manifest.workflows[2]: alias 必须是小写字母/数字/连字符（≤31 字符）',
    ],
  ],
  [
    ui(remote),
    ['manifest.permissions.network: 远程网页必须声明 network: true'],
    ['manifest.ui.entry 使用 http（非加密），建议 https'],
  ],
  [
    ui({ source: 'runtime', entry: '/a?b', renderer: undefined }),
    [
      'manifest.ui.renderer: 必须是 iframe | webview',
      'manifest.runtime: runtime 页面必须声明本地运行程序',
      'manifest.ui.entry: runtime 网页必须是 / 开头的相对页面路径',
    ],
  ],
  [
    {
      ...ui({ source: 'bundled', entry: 'ui-vendor/../a.html' }),
      permissions: { browser: true, runtimeExternal: ['x'] },
    },
    [
      'manifest.permissions.browser: AI 页面操作需要 webview 承载',
      'manifest.permissions.runtimeExternal: 引用的外部资源不存在: x',
      'manifest.ui.entry: bundled 网页必须指向 ui-vendor/ 下不含 .. 的 .html',
    ],
  ],
  [
    manifest({ formatVersion: 5, verification: { checks: [{ id: 'up', kind: 'http', path: '/health' }] } }),
    [
      'manifest.verification.checks[0].component: 必须引用存在的 service',
      'manifest.verification.checks[0].expect.status: 必须是有效 HTTP 状态码',
      'manifest.verification.checks[0].expect.includes: HTTP 业务检查必须断言非空响应证据，不能只检查健康状态',
      'manifest.verification.checks[0].expect: 必须声明 expect',
    ],
  ],
  [
    {
      ...ui({ type: 'composed' }),
      verification: {
        checks: [{ id: 'list', kind: 'ui', selector: 'ul', expect: {} }],
        page: [{ id: 'list', text: 'Rent' }, { id: 'sum' }],
      },
    },
    [
      'manifest.verification.checks[0]: UI selector/text 检查需要 webview 真实渲染器',
      'manifest.verification.page[0]: 重复 id "list"',
      'manifest.verification.page[1]: 必须声明 selector 或 text',
    ],
  ],
  [
    {
      ...ui({ source: 'remote', entry: 'https://shop.example' }),
      permissions: { network: true },
      verification: { checks: [], page: [{ id: 'list', text: 'Rent' }] },
    },
    ['manifest.verification.page: 工作台只能查看组合页、随包页面和 webview 中的页面'],
  ],
])('%j', (declared, errors, warnings = []) => {
  // No folder is passed, so nothing is looked up on disk and `availability` stays empty.
  expect(validateManifest(declared)).toEqual({ errors, warnings, availability: {} });
});

test('a page names its blocks and files rightly', () => {
  const form = { type: 'Form', id: 'form', props: { fields: [] } };
  // One template names the form, the other nothing on the page. The second sits in a list, which
  // shows that nested values are searched and that the path leads to the item.
  const run = { action: 'runWorkflow', inputs: { topic: '{{ form.topic }}', list: ['{{missing.x}}'] } };
  const board = { type: 'WorkflowBoard', id: 'board', on: { run } };
  // Wraps the blocks in rows, so the first argument stands at `layout.children[0]`.
  const page = (...children: unknown[]) => validateUiSchema({ layout: { type: 'rows', children } });
  // What comes later on the page may be named, too.
  expect(page(board, form)).toEqual([
    'layout.children[0].on.run.inputs.list[0]: 模板引用不存在的组件 id "missing"',
  ]);
  // The message for the event comes last although its block is second: the whole layout is checked
  // before any events. `{{form.link}}` fails as an address, but not as a template, since `form`
  // exists.
  expect(
    page(
      form,
      { ...form, on: { submit: { action: 'openUrl', url: '{{form.link}}' } } },
      { type: 'custom:constructor', id: 'a' },
    ),
  ).toEqual([
    'layout.children[1]: 组件 id "form" 重复',
    'layout.children[2]: 自定义组件 "constructor" 未在 components 注册表声明',
    'layout.children[1].on.submit: openUrl 动作 url 必须是 http(s) URL',
  ]);
  // An array is no layout object, so `[]` gets the same message as a missing layout would.
  expect([validateUiSchema(null), validateUiSchema({ layout: [] })]).toEqual([
    ['ui/app.json: 必须是 JSON 对象'],
    ['ui/app.json: 缺 layout 对象'],
  ]);
});

let folder: string;
// This hook and the next stand outside the tests and so run for each of them, giving every test a
// new folder and removing it afterwards.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vantrel-app-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

test('files are looked for in the package alone', () => {
  // Makes the folders on the way, and stores anything but text as JSON.
  const write = (name: string, content: unknown) => {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), typeof content === 'string' ? content : JSON.stringify(content));
  };
  // The package is `app` within the temporary folder, which leaves room beside it for a file that
  // exists but doesn't belong to it.
  const check = (fields: object) =>
    validateManifest(manifest(fields), { pkgDir: join(folder, 'app') }).errors;
  // This file is really there, so the refusal below comes from where it lies, not from its
  // absence.
  write('outside.json', { layout: {} });
  write('app/ui/app.json', {
    layout: { type: 'custom:Clock', id: 'clock' },
    components: { Clock: 'components/clock.js' },
  });
  expect(check({ ui: { type: 'composed', entry: '../outside.json' } })).toEqual([
    'manifest.ui.entry: composed 模式缺 ../outside.json',
  ]);
  // Without an entry `ui/app.json` is used, which was written above. The workflow and the
  // component file were not, so each brings a message.
  expect(check({ ui: { type: 'composed' }, workflows: [{ alias: 'main' }] })).toEqual([
    'manifest.workflows[0]: 包内文件不存在: workflows/main.json',
    'components.Clock: 包内文件不存在: ui/components/clock.js',
  ]);

  const sha256 = '0'.repeat(64);
  const runtime = {
    kind: 'node',
    main: 'runtime/app.js',
    healthPath: '/health',
    startupTimeoutMs: 5000,
    platforms: ['win-x64'],
    native: [{ path: 'runtime/lib/a.so.1', platform: 'win-x64', sha256 }],
  };
  // The fixed local port in this text is what the message about `runtime/app.js` is for.
  write('app/runtime/app.js', 'listen("http://localhost:3000")');
  // `a.so.1` is declared with another digest and `c.node` isn't declared; for `b.so.1.2` no
  // message is expected.
  for (const name of ['a.so.1', 'b.so.1.2', 'c.node']) write(`app/runtime/lib/${name}`, '');
  // Sorted, so that the order in which files are visited doesn't matter.
  expect(check({ formatVersion: 4, runtime }).sort()).toEqual([
    'runtime/app.js: 包含固定本机端口或开发机绝对路径；请使用 PORT / VNXAPP_BASE_URL / VNXAPP_DATA_DIR',
    'runtime/lib/a.so.1: 原生二进制 SHA-256 与声明不符',
    'runtime/lib/c.node: 原生二进制必须在 runtime.native 声明平台和 SHA-256',
  ]);
});
