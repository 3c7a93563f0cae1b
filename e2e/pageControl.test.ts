import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { executeAction, uploadFiles } from '../desktop/browser/actions.ts';
import { prepareComposedPage } from '../desktop/browser/closedRoots.ts';
import type { Send } from '../desktop/browser/debugging.ts';
import type { ActRequest, PageSnapshot, SnapshotElement } from '../server/shared/records/browser.ts';
import {
  buildActionScript,
  buildReadScript,
  buildUploadAwareSnapshotScript,
  buildWaitScript,
} from '../server/shared/rules/pageControl/index.ts';
import { launchBrowser } from '../testing/browser.ts';

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

const SHOP = `<!doctype html><title>Shop</title>
<style>.card { cursor: pointer } [hidden] { display: none } iframe { border: 5px solid; padding: 3px }</style>
<form onsubmit="event.preventDefault(); document.title = 'sent ' + new URLSearchParams(new FormData(this))">
  <label>Colour <select name="colour"><option value="g">Moss green</option><option value="b">Sky blue</option></select></label>
  <label>Day <input name="day" type="date"></label>
  <label>Note <textarea name="note">old</textarea></label>
  <input name="who" placeholder="Name">
  <input name="pin" type="password" aria-label="PIN">
  <input type="file" name="file" style="display: none">
  <input type="submit" value="Place order">
</form>
<div role="tab" onclick="document.title = 'tab'">Details</div>
<div class="card"><span>Ripstop</span> nylon</div>
<input type="checkbox" aria-label="News" hidden><i class="card" style="display: block; height: 9px"></i>
<button type="button" hidden>Hidden</button>
<button type="button" onclick="alert('Really?')">Ask</button>
<div style="position: relative; width: 90px"><button type="button">Covered</button><p style="position: absolute; inset: 0; margin: 0"></p></div>
<div id="editor" contenteditable aria-label="Editor">old text</div>
<div id="closed"></div>
<iframe srcdoc="<button onclick='parent.document.title = &quot;framed&quot;'>Framed</button>"></iframe>
<script>
  const root = document.querySelector('#closed').attachShadow({ mode: 'closed' });
  root.innerHTML = '<button type=button>Closed</button>';
  root.firstChild.onclick = () => { document.title = 'closed'; };
</script>`;

async function openShop(html = SHOP) {
  const page = await browser.newPage();
  await page.setContent(html);
  const session = await page.context().newCDPSession(page);
  const send = session.send.bind(session) as Send;
  let latest: PageSnapshot;
  const look = async (filter = {}) => {
    await prepareComposedPage(send);
    latest = await run<PageSnapshot>(page, buildUploadAwareSnapshotScript(filter));
    return latest;
  };
  const find = (text: string) => latest.elements.find(element => element.text === text)!;
  const act = (action: ActRequest['action'], text: string, more: Partial<ActRequest> = {}) => {
    const { i, fingerprint } = find(text);
    const request = { action, index: i, expectedFingerprint: fingerprint, ...more };
    return action === 'upload' ? uploadFiles(send, request) : executeAction(send, request);
  };
  return { page, look, find, act, send, [Symbol.asyncDispose]: () => page.close() };
}

async function run<Value>(page: Page, script: string): Promise<Value> {
  const { value, error } = await page.evaluate<any>(script);
  if (error) throw Object.assign(new Error(error.message), error);
  return value;
}

const factsOf = (element: SnapshotElement) =>
  Object.entries(element).flatMap(([name, fact]) => (fact === true ? name : []));

test('a snapshot lists what can be operated, wherever it is and whatever it is made of', async () => {
  await using shop = await openShop();
  const { title, elements } = await shop.look();
  expect(title).toBe('Shop');
  const listed = elements.map(element => [element.text, element.role, ...factsOf(element)]);
  expect(listed).toEqual([
    ['Colour', 'combobox', 'inForm'],
    ['Day', 'textbox', 'inForm'],
    ['Note', 'textbox', 'inForm'],
    ['Name', 'textbox', 'inForm'],
    ['PIN', 'textbox', 'inForm', 'credential'],
    ['file', 'file', 'inForm', 'hidden', 'uploadOnly'],
    ['Place order', 'button', 'inForm', 'sensitive'],
    ['Details', 'tab'],
    ['Ripstop nylon', 'div'],
    ['News', 'i'],
    ['Ask', 'button'],
    ['Covered', 'button'],
    ['Editor', 'textbox', 'editable'],
    ['Framed', 'button', 'sensitive', 'inFrame'],
    ['Closed', 'button', 'inShadow'],
  ]);
  const { elements: found } = await shop.look({ text: 'order' });
  expect(found).toMatchObject([{ i: 6, text: 'Place order' }]);
  // The one that had this number before answers for it no longer.
  await expect(
    run(shop.page, buildReadScript({ target: 'element', index: 7, offset: 0, limit: 9 })),
  ).rejects.toThrow('元素不存在');
});

test('a snapshot says whether it lists everything', async () => {
  await using page = await openShop('<button>Buy</button>'.repeat(200));
  expect(await page.look()).not.toHaveProperty('has_more');
  await page.page.evaluate("document.body.insertAdjacentHTML('beforeend', '<button>Help</button>')");
  const { has_more, elements } = await page.look();
  expect([has_more, elements.length]).toEqual([true, 200]);
  expect(await page.look({ text: 'help' })).toMatchObject({ elements: [{ i: 200, text: 'Help' }] });
});

test('an agent fills a form as the user would, and sends it with Enter', async () => {
  await using shop = await openShop();
  const folder = mkdtempSync(join(tmpdir(), 'uploads-'));
  const file = join(folder, 'plan.txt');
  writeFileSync(file, 'x');
  await shop.look();
  await shop.act('type', 'Colour', { text: 'Sky blue' });
  await shop.act('type', 'Day', { text: '2027-01-31' });
  await shop.act('type', 'Note', { text: 'two rolls\nof 600 m' });
  await shop.act('type', 'Name', { text: 'Ann' });
  expect(await shop.act('upload', 'file', { files: [file] })).toEqual({ files_selected: true, count: 1 });
  await shop.act('enter', 'Name');
  const sent = new URLSearchParams((await shop.page.title()).replace('sent ', ''));
  expect(Object.fromEntries(sent)).toMatchObject({
    colour: 'b',
    day: '2027-01-31',
    note: 'two rolls\nof 600 m',
    who: 'Ann',
  });

  await shop.act('type', 'Editor', { text: 'one\ntwo' });
  expect(await shop.page.locator('#editor').innerText()).toMatch(/^one\n+two$/);
  await shop.act('type', 'Note', { text: '' });
  expect(await shop.page.locator('textarea').inputValue()).toBe('');
  rmSync(folder, { recursive: true });
});

test('what can’t be done is refused with a code, and nothing happens', async () => {
  await using shop = await openShop();
  await shop.look();
  const refused: [ActRequest['action'], string, Partial<ActRequest>, string][] = [
    ['type', 'Colour', { text: 'Red' }, 'INVALID_ACTION 没有这个选项，可选：Moss green、Sky blue'],
    ['type', 'Day', { text: '31.1.' }, 'INVALID_ACTION 此字段的格式如 2027-01-31'],
    ['type', 'PIN', { text: '1234' }, 'CREDENTIALS_FORBIDDEN 凭据字段只能由用户接管填写'],
    ['type', 'Ask', { text: 'x' }, 'INVALID_ACTION 目标元素不是可编辑文本区域'],
    ['click', 'Covered', {}, 'ELEMENT_COVERED 目标被其他元素遮挡，请处理遮挡后重试'],
    ['click', 'Ask', { expectedUrl: 'https://other.test/' }, 'STALE_SNAPSHOT 页面已导航，请重新快照'],
    [
      'upload',
      'file',
      { files: ['/none'] },
      'UPLOAD_FILE_CHANGED 上传文件在校验后消失或链接目标已变化，请重新选择',
    ],
    ['upload', 'Name', { files: [process.execPath] }, 'INVALID_ACTION 上传目标必须是文件输入框'],
  ];
  for (const [action, text, more, reason] of refused) {
    const error = await shop.act(action, text, more).catch(error => `${error.code} ${error.message}`);
    expect(error).toBe(reason);
  }
  // The user was asked about the page as it was.
  const { version: expectedVersion } = await shop.look();
  await shop.act('click', 'Details', { expectedVersion });
  await shop.page.evaluate("document.title = 'Shop', document.body.append(document.createElement('iframe'))");
  await expect(shop.act('click', 'Details', { expectedVersion })).rejects.toThrow('确认已过期：页面已变化');
  await shop.page.evaluate("document.querySelector('[role=tab]').textContent = 'Other'");
  await expect(shop.act('click', 'Details')).rejects.toThrow('目标元素已变化，请重新快照');
  expect(await shop.page.title()).toBe('Shop');
});

test('what the user allows holds while the rest of the page changes, but for nothing else', async () => {
  await using shop = await openShop(`<p id="clock">9</p><a id="link" href="#near">Go</a>
    <form action="#order" onsubmit="event.preventDefault(); document.title = 'sent'"><button>Order</button></form>`);
  const change = (script: string) => shop.page.evaluate(script);
  const { version: expectedVersion } = await shop.look();
  await change("clock.textContent = '8', document.body.prepend(document.createElement('hr'))");
  await shop.act('click', 'Order', { expectedVersion });
  expect(await shop.page.title()).toBe('sent');
  const { i: index, fingerprint: expectedFingerprint } = shop.find('Order');
  const guards = { expectedVersion, expectedFingerprint };
  await change("document.title = ''");
  await run(shop.page, buildActionScript({ action: 'click', index, ...guards }));
  expect(await shop.page.title()).toBe('sent');

  await change("link.href = '#far', document.forms[0].action = '#other'");
  for (const text of ['Go', 'Order']) {
    await expect(shop.act('click', text, { expectedVersion })).rejects.toThrow('确认已过期：页面已变化');
  }
  // Another snapshot has given the numbers anew.
  await shop.look();
  await change("clock.textContent = '7'");
  await expect(shop.act('click', 'Go', { expectedVersion })).rejects.toThrow('确认已过期：页面已变化');
});

test('a click arrives in frames and closed roots, and a box that it opens is no failure', async () => {
  await using shop = await openShop();
  await shop.look();
  for (const [name, title] of [
    ['Details', 'tab'],
    ['Framed', 'framed'],
    ['Closed', 'closed'],
  ] as const) {
    await shop.act('click', name);
    expect(await shop.page.title()).toBe(title);
  }
  const box = shop.page.waitForEvent('dialog');
  await shop.act('click', 'Ask');
  await (await box).accept();
});

test('fields of frameworks notice what a script types, and Enter sends their form', async () => {
  // As such a framework does it: a field whose value it has set itself has not changed for it.
  await using shop = await openShop(`<title>Old</title>
    <form onsubmit="document.title += ' sent'; return false"><input aria-label="Name"><button>Go</button></form>
    <script>
      const field = document.querySelector('input');
      const { get, set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value');
      let known = '';
      Object.defineProperty(field, 'value', { get, set(value) { known = value; set.call(this, value); } });
      field.oninput = () => { if (field.value !== known) document.title = field.value; };
    </script>`);
  await shop.look();
  const { i: index } = shop.find('Name');
  await run(shop.page, buildActionScript({ action: 'type', index, text: 'New' }));
  await run(shop.page, buildActionScript({ action: 'enter', index }));
  expect(await shop.page.title()).toBe('New sent');
});

test.each([
  [
    'a text area',
    '<textarea aria-label="Code"></textarea>',
    'field.oninput = () => { take(field.value); field.value = ""; }',
  ],
  [
    'an edit context',
    '<div role="textbox" tabindex="0" aria-label="Code" style="width: 0; height: 9px"></div>',
    'field.editContext = new EditContext(); field.editContext.ontextupdate = ({ text }) => take(text);',
  ],
])(
  'an editor of code, which draws its text itself, holds what was typed last: %s',
  async (_how, field, listen) => {
    await using shop = await openShop(`<div><div>${field}</div><pre>old</pre></div>
    <script>
      const [field, drawn] = document.querySelectorAll('[aria-label], pre');
      let text = 'old';
      let isSelected = false;
      field.onkeydown = event => { isSelected ||= event.key === 'a' && (event.ctrlKey || event.metaKey); };
      const take = typed => {
        text = isSelected ? typed : text + typed;
        isSelected = false;
        requestAnimationFrame(() => { drawn.textContent = text; });
      };
      ${listen}
    </script>`);
    await shop.look();
    for (const text of ['let a;\nlet b;', 'let c;']) {
      await shop.act('type', 'Code', { text });
      expect(await shop.page.locator('pre').innerText()).toBe(text);
    }
  },
);

test('a page is read in parts, and moved where it can move', async () => {
  await using shop =
    await openShop(`<main>One 👍 <b>two</b><script>no</script><textarea>secret</textarea></main>
    <div id="list" style="height: 100px; overflow: auto"><p style="height: 900px">tall</p><button>Last</button></div>`);
  await shop.look();
  const read = (offset: number, limit: number) =>
    run<any>(shop.page, buildReadScript({ target: 'main', offset, limit }));
  expect(await read(0, 5)).toEqual({ text: 'One ', offset: 0, next_offset: 4, has_more: true });
  expect(await read(4, 100)).toEqual({ text: '👍 two', offset: 4, next_offset: 10, has_more: false });
  expect(await read(50, 9)).toEqual({ text: '', offset: 50, next_offset: 10, has_more: false });
  const { i: index } = shop.find('Last');
  const scroll = (more: object) => run<any>(shop.page, buildActionScript({ action: 'scroll', ...more }));
  expect(await scroll({ dy: 100 })).toMatchObject({ scrolled: true, scope: 'container', scrollTop: 100 });
  expect(await scroll({ index })).toMatchObject({ scrolled: true, scope: 'container' });
  expect(await scroll({ dy: 600 })).toMatchObject({ scrolled: false, scope: 'none' });
});

test('a page can be waited for, also before it was looked at', async () => {
  await using shop = await openShop();
  const tokenOf = async () =>
    (await run<{ token: string }>(shop.page, buildWaitScript({ condition: 'stability' }))).token;
  const before = await tokenOf();
  expect(await tokenOf()).toBe(before);
  await shop.page.evaluate("document.body.append('Your order is on its way')");
  expect(await tokenOf()).not.toBe(before);
  const wait = async (request: object) =>
    (await run<{ matched: boolean }>(shop.page, buildWaitScript(request))).matched;
  expect(await wait({ condition: 'text', text: 'ORDER is  on' })).toBe(true);
  expect(await wait({ condition: 'text', text: 'Details', role: 'tab' })).toBe(true);
  expect(await wait({ condition: 'text', text: 'Details', role: 'button' })).toBe(false);
  await shop.look();
  const { i: index, fingerprint: expectedFingerprint } = shop.find('Details');
  const shown = (state: string) => wait({ condition: 'element', state, index, expectedFingerprint });
  expect([await shown('visible'), await shown('hidden')]).toEqual([true, false]);
});
