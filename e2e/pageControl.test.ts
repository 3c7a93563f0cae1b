/*
 * Checks how an agent sees and operates web pages, with small pages written here and opened in a
 * real browser. A snapshot numbers the elements of a page; later requests name an element by its
 * number, and may add a fingerprint or a page version that must still hold. Requests go either
 * through executeAction or through a script that is built here and run in the page, and several
 * tests send the same request both ways. The pages write what happened to them into their title,
 * which the tests read back. One browser serves the whole run, while the tests open their own
 * pages in it.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser } from 'playwright-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { executeAction } from '../desktop/browser/actions.ts';
import type { ActRequest, SnapshotElement } from '../server/shared/records/browser.ts';
import {
  buildActionScript,
  buildProbeScript,
  buildReadScript,
  buildTypedScript,
  buildWaitScript,
  fill,
  slide,
} from '../server/shared/rules/pageControl/index.ts';
import { launchBrowser } from '../testing/browser.ts';
import { openControlledPage, run } from '../testing/controlledPage.ts';

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

/**
 * The order of the elements matters, because tests rely on the numbers that follow from it: Colour
 * is 0 and Place order is 6. Submitting writes the form's fields into the title instead of leaving
 * the page. The checkbox News is hidden and stands for the visible box after it, whereas the
 * button Hidden has nothing visible in its place. The border and padding of the iframe shift its
 * content against the frame's corner, which a click by coordinates has to take into account.
 */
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

const openShop = (html = SHOP) => openControlledPage(browser, html);

/**
 * Gives the names of the facts that are exactly true, in the order in which the element holds
 * them. Texts and numbers become empty lists, which flatMap drops. The expected lists below
 * therefore depend on the order of the properties, too.
 */
const factsOf = (element: SnapshotElement) =>
  Object.entries(element).flatMap(([name, fact]) => (fact === true ? name : []));

test('a snapshot lists what can be operated, wherever it is and whatever it is made of', async () => {
  await using shop = await openShop();
  const { title, elements } = await shop.look();
  expect(title).toBe('Shop');
  // The whole list is compared, so an element too many fails the test just like a missing one: the
  // button Hidden must not appear, and News must appear once. The closed shadow root comes after
  // the frame here, although it stands before it in the page.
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
    ['News', 'checkbox'],
    ['Ask', 'button'],
    ['Covered', 'button'],
    ['Editor', 'textbox', 'editable'],
    ['Framed', 'button', 'sensitive', 'inFrame'],
    ['Closed', 'button', 'inShadow'],
  ]);
  // A filtered snapshot keeps the numbers of the full list: Place order is still 6 although it is
  // the sole match. Number 7 was Details in the snapshot before.
  const { elements: found } = await shop.look({ text: 'order' });
  expect(found).toMatchObject([{ i: 6, text: 'Place order' }]);
  // The one that had this number before answers for it no longer.
  await expect(
    run(shop.page, buildReadScript({ target: 'element', index: 7, offset: 0, limit: 9 })),
  ).rejects.toThrow('元素不存在');
});

test('a snapshot says whether it lists everything', async () => {
  // 200 buttons just fit into a snapshot, so has_more is missing altogether. One more makes it
  // true, while the list stays at 200.
  await using page = await openShop('<button>Buy</button>'.repeat(200));
  expect(await page.look()).not.toHaveProperty('has_more');
  await page.page.evaluate("document.body.insertAdjacentHTML('beforeend', '<button>Help</button>')");
  const { has_more, elements } = await page.look();
  expect([has_more, elements.length]).toEqual([true, 200]);
  // The filter searches beyond the limit and ignores case: the 201st button is found and has the
  // number 200, counted from 0. So an element that didn't fit into the list can still be reached
  // by its text.
  expect(await page.look({ text: 'help' })).toMatchObject({ elements: [{ i: 200, text: 'Help' }] });
});

test('an agent fills a form as the user would, and sends it with Enter', async () => {
  await using shop = await openShop();
  // Uploading needs a file that really exists; a path without one is refused, as the next test
  // shows.
  const folder = mkdtempSync(join(tmpdir(), 'uploads-'));
  const file = join(folder, 'plan.txt');
  writeFileSync(file, 'x');
  await shop.look();
  // The option is named by the text that people see; the form then sends its value, which is b for
  // Sky blue.
  await shop.act('type', 'Colour', { text: 'Sky blue' });
  await shop.act('type', 'Day', { text: '2027-01-31' });
  await shop.act('type', 'Note', { text: 'two rolls\nof 600 m' });
  await shop.act('type', 'Name', { text: 'Ann' });
  expect(await shop.act('upload', 'file', { files: [file] })).toEqual({ files_selected: true, count: 1 });
  await shop.act('enter', 'Name');
  // The submit handler has written "sent " and the encoded fields into the title. What remains
  // after the prefix can be parsed like a query. The comparison is a partial one, because the form
  // also sends the PIN and the file field.
  const sent = new URLSearchParams((await shop.page.title()).replace('sent ', ''));
  expect(Object.fromEntries(sent)).toMatchObject({
    colour: 'b',
    day: '2027-01-31',
    note: 'two rolls\nof 600 m',
    who: 'Ann',
  });

  await shop.act('type', 'Editor', { text: 'one\ntwo' });
  // An editable element may put its lines into blocks, and innerText can then show more than one
  // line break between them. The number of breaks is therefore left open.
  expect(await shop.page.locator('#editor').innerText()).toMatch(/^one\n+two$/);
  // An empty text is a request of its own: it clears the field and isn't taken for a missing
  // value.
  await shop.act('type', 'Note', { text: '' });
  expect(await shop.page.locator('textarea').inputValue()).toBe('');
  rmSync(folder, { recursive: true });
});

test('what can’t be done is refused with a code, and nothing happens', async () => {
  await using shop = await openShop();
  await shop.look();
  // The columns are the action, the text of its target, what else the request holds, and the
  // expected code with its message. Each row is meant to fail for one reason: process.execPath is
  // a file that exists, for example, so uploading it to Name can fail on the target alone, while
  // the path in the row before it leads to no file.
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
    // A rejection becomes a text that can be compared. An action that succeeds by mistake gives
    // its result instead, which doesn't equal the reason, so it fails the test as well.
    const error = await shop.act(action, text, more).catch(error => `${error.code} ${error.message}`);
    expect(error).toBe(reason);
  }
  // The user was asked about the page as it was.
  const { version: expectedVersion } = await shop.look();
  // With the version of the page as it is, the click goes through and sets the title to "tab". The
  // next step sets it back to "Shop", so that the last line can tell whether one of the refused
  // clicks has arrived after all.
  await shop.act('click', 'Details', { expectedVersion });
  // The tab itself stays as it was, yet the new frame ends the confirmation. The message says that
  // the confirmation has expired because the page has changed.
  await shop.page.evaluate("document.title = 'Shop', document.body.append(document.createElement('iframe'))");
  await expect(shop.act('click', 'Details', { expectedVersion })).rejects.toThrow('确认已过期：页面已变化');
  // This time no version is sent. The element is still compared with what the snapshot knew of it,
  // so its changed text is enough for a refusal.
  await shop.page.evaluate("document.querySelector('[role=tab]').textContent = 'Other'");
  await expect(shop.act('click', 'Details')).rejects.toThrow('目标元素已变化，请重新快照');
  expect(await shop.page.title()).toBe('Shop');
});

test('what the user allows holds while the rest of the page changes, but for nothing else', async () => {
  await using shop = await openShop(`<p id="clock">9</p><a id="link" href="#near">Go</a>
    <form action="#order" onsubmit="event.preventDefault(); document.title = 'sent'"><button>Order</button></form>`);
  const change = (script: string) => shop.page.evaluate(script);
  const { version: expectedVersion } = await shop.look();
  // Neither the other text nor the new rule in front concerns the button, so the version from
  // before still allows the click.
  await change("clock.textContent = '8', document.body.prepend(document.createElement('hr'))");
  await shop.act('click', 'Order', { expectedVersion });
  expect(await shop.page.title()).toBe('sent');
  const { i: index, fingerprint: expectedFingerprint } = shop.find('Order');
  const guards = { expectedVersion, expectedFingerprint };
  // Emptying the title makes the second "sent" a proof of the second click. That click goes
  // through the built script, which has to honour the same version and fingerprint as
  // executeAction does.
  await change("document.title = ''");
  await run(shop.page, buildActionScript({ action: 'click', index, ...guards }));
  expect(await shop.page.title()).toBe('sent');

  // The texts of both controls stay the same, but the link now leads elsewhere and the form sends
  // to another address. Where a control leads is part of what the user has allowed, so the old
  // version no longer holds for either of them.
  await change("link.href = '#far', document.forms[0].action = '#other'");
  for (const text of ['Go', 'Order']) {
    await expect(shop.act('click', text, { expectedVersion })).rejects.toThrow('确认已过期：页面已变化');
  }
  // Another snapshot has given the numbers anew.
  await shop.look();
  await change("clock.textContent = '7'");
  await expect(shop.act('click', 'Go', { expectedVersion })).rejects.toThrow('确认已过期：页面已变化');
});

/**
 * The rows are reused: draw writes other mails into the same cells and leaves the buttons alone.
 * After Mail 3 is deleted, the button of the first row is still the same element but now deletes
 * Mail 2. A check that the element still exists would therefore not notice that it belongs to
 * another mail. The title collects the names of the deleted mails.
 */
const MAILS = `<!doctype html><title></title><table id="list"></table><script>
  let mails = [['Mail 3', '1 minute ago'], ['Mail 2', '2 minutes ago'], ['Mail 1', '3 minutes ago']];
  const wipe = row => { document.title += mails[row][0]; mails.splice(row, 1); draw(); };
  // In place, as frameworks do it whose rows have no keys.
  const draw = () => mails.forEach(([name, age], row) => {
    const { cells } = list.rows[row] ?? list.insertRow();
    while (cells.length < 3) list.rows[row].insertCell();
    if (!cells[2].firstChild) cells[2].innerHTML = '<button type="button" onclick="wipe(' + row + ')">Delete</button>';
    cells[0].textContent = name;
    cells[1].textContent = age;
    for (const row of [...list.rows].slice(mails.length)) row.remove();
  });
  draw();
</script>`;

test('what stands in a row belongs to its record, also when the list hands it over to another', async () => {
  await using shop = await openShop(MAILS);
  const { version: expectedVersion, elements } = await shop.look();
  // The buttons all read "Delete", so what tells them apart is the record in which they stand. It
  // is given as the texts of the other cells, joined by commas.
  expect(elements.map(element => `${element.text}, in: ${element.in}`)).toEqual([
    'Delete, in: Mail 3, 1 minute ago',
    'Delete, in: Mail 2, 2 minutes ago',
    'Delete, in: Mail 1, 3 minutes ago',
  ]);
  // A probe looks up the element for an action and describes it, without doing the action: the
  // title is still empty when the first mail is deleted below.
  const probe = buildProbeScript({ action: 'click', index: 0 });
  expect(await run(shop.page, probe)).toMatchObject({ text: 'Delete', in: 'Mail 3, 1 minute ago' });
  // Uses the fingerprint from the given snapshot, so a stale element is sent on purpose where the
  // test passes one. A version is added just where a case asks for it.
  const wipe = ({ i: index, fingerprint: expectedFingerprint }: SnapshotElement, more = {}) =>
    executeAction(shop.send, { action: 'click', index, expectedFingerprint, ...more });
  // The time goes on, and ends nothing.
  await shop.page.evaluate("mails[0][1] = '2 minutes ago', draw()");
  // Deletes Mail 3, and the others move up a row. The second row, which held Mail 2, now holds
  // Mail 1, so the old second element has to be refused although its button is unchanged.
  await wipe(elements[0]!);
  await expect(wipe(elements[1]!)).rejects.toThrow('目标元素已变化，请重新快照');
  // The rows now hold Mail 5, 4, 2 and 1. The second one has changed hands again, and is refused
  // with a version, with a fingerprint alone, and by the script that knows nothing but the number.
  await shop.page.evaluate("mails.unshift(['Mail 5', 'now'], ['Mail 4', 'now']), draw()");
  await expect(wipe(elements[1]!, { expectedVersion })).rejects.toThrow('页面已变化，请重新快照');
  const { i: index } = elements[1]!;
  await expect(run(shop.page, buildActionScript({ action: 'click', index }))).rejects.toThrow('已变化');
  expect(await shop.page.title()).toBe('Mail 3');

  // A mail comes in when the mouse is there already.
  await shop.page.evaluate(
    "onmousemove = () => { onmousemove = null; mails.unshift(['Mail 6', 'now']); draw(); }",
  );
  // This is Mail 5 in the first row. The first movement of the mouse puts Mail 6 there, after any
  // check made before the mouse moved. The record must therefore be compared once more before the
  // button is pressed, or Mail 6 would be deleted.
  const [newest] = (await shop.look()).elements;
  await expect(wipe(newest!)).rejects.toThrow('目标元素已变化，请重新快照');
  expect(await shop.page.title()).toBe('Mail 3');
  // What only moves away is followed.
  await shop.page.evaluate(
    "onmousemove = () => { onmousemove = null; list.before(document.createElement('hr'), 'News'); }",
  );
  // Here the movement pushes the whole table down but leaves its rows as they are. The first row
  // holds Mail 6, and the click has to land at its new place: the title gains exactly this name.
  await wipe((await shop.look()).elements[0]!);
  expect(await shop.page.title()).toBe('Mail 3Mail 6');
});

test.each([
  ['the only thing that changes is what it costs', ['Tent', '23.80'], ['Tent', '24.90'], true],
  ['another one begins alike, and has come from the next row', ['Open', 'Tent'], ['Open', 'Stove'], false],
  ['a clock goes on in front', ['00:12:33', 'Tent'], ['00:12:31', 'Tent'], true],
  ['a time is what tells it', ['09:30', 'free'], ['11:00', 'free'], false],
  ['rows are only counted in front', ['1', 'Tent'], ['1', 'Lamp'], false],
])('a record stays the same, or not: %s', async (_what, before, after, isSame) => {
  // The row under test is followed by a fixed row with Open and Stove. In the second case the
  // first row turns into a copy of that one, as if the next record had moved up; its first cell
  // alone would not show the difference.
  const rowOf = (cells: string[]) =>
    `<tr>${cells.map(cell => `<td>${cell}</td>`).join('')}<td><button type="button">Pick</button></td></tr>`;
  await using shop = await openShop(`<table>${rowOf(before)}${rowOf(['Open', 'Stove'])}</table>`);
  const [first] = (await shop.look()).elements;
  await shop.page.evaluate(
    `${JSON.stringify(after)}.forEach((text, place) => { document.querySelector('tr').cells[place].textContent = text; })`,
  );
  // No fingerprint is sent, so the decision rests on what was kept of the element when the
  // snapshot was taken.
  const picked = executeAction(shop.send, { action: 'click', index: first!.i });
  // A click that goes through gives true, a refused one gives its code. For isSame the expected
  // value is true, otherwise it is STALE_ELEMENT, so a failure for another reason doesn't pass as
  // a changed record.
  expect(
    await picked.then(
      () => true,
      ({ code }) => code,
    ),
  ).toBe(isSame || 'STALE_ELEMENT');
});

test('a field can be used on while it suggests something', async () => {
  // The suggestions appear inside the list item that also holds the field, so typing changes the
  // text of the field's own record. Enter is sent without a new snapshot and still has to find the
  // field.
  await using shop =
    await openShop(`<ul><li>Home</li><li><form onsubmit="document.title = 'sent'; return false">
    <input aria-label="Search" oninput="more.innerHTML = '<li>Tents for two</li>'"><ul id="more"></ul><button>Go</button></form></li></ul>`);
  await shop.look();
  await shop.act('type', 'Search', { text: 'tent' });
  await shop.act('enter', 'Search');
  expect(await shop.page.title()).toBe('sent');
});

test('what is drawn anew is found again, if it is still there', async () => {
  // Each drawing replaces the elements and raises the prices: 23, 24 and 25 at first, then 26 to
  // 29 with Rope in front. An element must be found again by what stays the same, since neither
  // the old node nor the full text of its record survives.
  await using shop = await openShop(`<title></title><ul></ul><script>
    let price = 23;
    const names = ['Tent', 'Stove', 'Lamp'];
    const draw = () => {
      document.querySelector('ul').innerHTML = names
        .map(name => '<li>' + name + ' <b>' + price++ + '</b> <button onclick="document.title += \\'' + name + '\\'">Buy</button>')
        .join('');
    };
    draw();
  </script>`);
  const { elements, version: expectedVersion } = await shop.look();
  const buy = ({ i: index, fingerprint: expectedFingerprint }: SnapshotElement) =>
    executeAction(shop.send, { action: 'click', index, expectedFingerprint, expectedVersion });
  await shop.page.evaluate("names.unshift('Rope'), draw()");
  // Stove had the second place and now has the third. The title shows that its own button was
  // pressed, and not the one of Tent, which has taken its old place.
  await buy(elements[1]!);
  await shop.page.evaluate("names.splice(names.indexOf('Lamp'), 1), draw()");
  // Lamp is gone, while buttons with the same text are still there. None of them may be clicked in
  // its stead.
  await expect(buy(elements[2]!)).rejects.toThrow();
  expect(await shop.page.title()).toBe('Stove');
});

test('what is drawn anew is also found among others that begin alike', async () => {
  // All records begin with "Open", so the first text says nothing about which one it is. The
  // handler adds the name in front of the button to the title.
  await using shop = await openShop(`<title></title><ul></ul><script>
    const row = name => '<li>Open <b>' + name + '</b> <button onclick="document.title += this.previousElementSibling.textContent">Close</button>';
    const draw = (...names) => { document.querySelector('ul').innerHTML = names.map(row).join(''); };
    draw('Tent', 'Stove', 'Lamp');
  </script>`);
  const close = ({ i: index }: SnapshotElement) => executeAction(shop.send, { action: 'click', index });
  const { elements } = await shop.look();
  // Stove moves from the second to the third place, and Lamp disappears. Closing the old second
  // element has to reach Stove at its new place; closing the old third one must fail and not hit
  // Stove, which now stands where Lamp was.
  await shop.page.evaluate("draw('Rope', 'Tent', 'Stove')");
  await close(elements[1]!);
  await expect(close(elements[2]!)).rejects.toThrow();
  expect(await shop.page.title()).toBe('Stove');
});

test('lists of plain elements have records too, and cells are listed for who asks for them', async () => {
  const row = (name: string) => `<div><span>${name}</span> <b>3 left</b> <i role="button">Take</i></div>`;
  await using shop = await openShop(`${row('Tent')}${row('Stove')}
    <table><tr><td>Lamp</td><td>7 left</td></tr></table>`);
  // The plain divs count as records, with the texts beside the button. The table has nothing to
  // operate, so its cells are missing here and appear below when their text is asked for.
  expect((await shop.look()).elements.map(element => element.in)).toEqual(['Tent, 3 left', 'Stove, 3 left']);
  // Now both rows name Stove. The first one is no longer the record from the snapshot, although
  // its button hasn't changed.
  await shop.page.evaluate("document.querySelector('span').textContent = 'Stove'");
  await expect(executeAction(shop.send, { action: 'click', index: 0 })).rejects.toThrow('已变化');
  // A cell is described by the rest of its row: its own text is left out of the record.
  expect(await shop.look({ text: '7 left' })).toMatchObject({ elements: [{ tag: 'td', in: 'Lamp' }] });
});

/**
 * The boxes are hidden in three ways: behind their label and transparent, clipped to a single
 * pixel, and not displayed at all. Phone rewrites its own value as soon as ten digits are in it.
 * Pay is disabled through its fieldset and has no such attribute itself.
 */
const BOXES = `<!doctype html><style>
    .behind { position: relative } .behind input { position: absolute; z-index: -1; opacity: 0 }
    .cut { position: absolute; width: 1px; height: 1px; clip-path: inset(50%) }
  </style>
  <form onsubmit="return false">
    <div class="behind"><input type="checkbox" id="a"><label for="a" style="background: #ddd">Remember me</label></div>
    <input type="checkbox" id="b" class="cut"><label for="b">I accept the <a href="#terms">terms of this shop</a></label>
    <input type="checkbox" id="c" style="display: none" checked><label for="c">Mail</label>
    <input type="range" aria-label="Days" max="30"><input type="color" aria-label="Colour">
    <input aria-label="Phone" onchange="" oninput="this.value = this.value.replace(/^(\\d{3})(\\d{3})(\\d{4})$/, '($1) $2-$3')">
    <fieldset disabled><button>Pay</button></fieldset>
    <button type="button" aria-pressed="true">Bold</button><details open><summary>More</summary></details>
  </form>`;

test('boxes that are drawn by their labels are ticked, and an agent sees what is on', async () => {
  await using shop = await openShop(BOXES);
  // Turns the states of each element into a list of their names. The detour through JSON drops
  // what is undefined but keeps false, so an empty text means that a state that is off is left out
  // of the snapshot.
  const statesOf = async () =>
    Object.fromEntries(
      (await shop.look()).elements.map(({ text, ticked, pressed, open, disabled }) => [
        text,
        Object.keys(JSON.parse(JSON.stringify({ ticked, pressed, open, disabled }))).join(),
      ]),
    );
  const terms = 'I accept the terms of this shop';
  expect(await statesOf()).toMatchObject({
    'Remember me': '',
    [terms]: '',
    Mail: 'ticked',
    Pay: 'disabled',
    Bold: 'pressed',
    More: 'open',
  });
  // Clicking turns the states over: the first two boxes become ticked, and Mail, which was ticked
  // from the start, is cleared.
  for (const name of ['Remember me', terms, 'Mail']) await shop.act('click', name);
  expect(await statesOf()).toMatchObject({ 'Remember me': 'ticked', [terms]: 'ticked', Mail: '' });
  // The link in the label was not clicked.
  expect(await shop.page.evaluate('location.hash')).toBe('');
});

test.each([['trusted input'], ['scripts']])(
  'a field has taken what it was given, or says why not: %s',
  async how => {
    await using shop = await openShop(BOXES);
    await shop.look();
    // Types into the field, then asks the page whether the field has taken the text, and returns
    // what it holds. Both ways of typing share these steps, so they must agree on the values and
    // on the refusals.
    const type = async (name: string, text: string) => {
      const request = { action: 'type' as const, index: shop.find(name).i, text };
      if (how === 'trusted input') await executeAction(shop.send, request);
      else await run(shop.page, buildActionScript(request));
      expect(await run(shop.page, buildTypedScript(request))).toBe(true);
      return shop.page.getByLabel(name).inputValue();
    };
    // The slider goes up to 30 and has the default minimum of 0 and step of 1, so 12 fits and 31
    // is refused with the range in its message.
    expect(await type('Days', '12')).toBe('12');
    await expect(type('Days', '31')).rejects.toThrow('此滑块可取 0 到 30，步长 1');
    // Browsers keep colours in lower case, so the value differs from the text that was given and
    // still counts as taken.
    expect(await type('Colour', '#AA3300')).toBe('#aa3300');
    await expect(type('Colour', 'red')).rejects.toThrow('此字段的格式如');
    // The page itself turns 5551234567 into (555) 123-4567. The check after typing has to accept
    // this, too, and not report that the text was lost.
    expect(await type('Phone', '5551234567')).toBe('(555) 123-4567');
    await expect(type('Remember me', 'on')).rejects.toThrow('不是可编辑文本区域');
    const { i: index } = shop.find('Pay');
    const pay = { action: 'click' as const, index };
    // A disabled button is refused with a reason in both ways. Without it, the agent would believe
    // in a click that had no effect.
    const clicked =
      how === 'trusted input' ? executeAction(shop.send, pay) : run(shop.page, buildActionScript(pay));
    await expect(clicked).rejects.toThrow('目标元素已禁用');
  },
);

/** Controls as component sets make them: what people see isn't what holds the state. */
const DRAWN = `<!doctype html><title></title><style>
    .hand { cursor: pointer } .clip { position: absolute; width: 1px; height: 1px; border: 0; overflow: hidden }
    .star { position: relative; display: inline-block; width: 20px; height: 20px } .star i { position: absolute; inset: 0 }
  </style>
  <span class="hand star" onclick="note('rated')"><input type="radio" class="clip" aria-label="4 stars"><i></i><i></i></span>
  <div class="hand" onclick="note('listed')"><div class="clip"><input role="combobox" readonly aria-label="City"></div>Choose</div>
  <label for="bank">Bank</label><select id="bank" class="clip"><option>North</option></select><span role="combobox" onclick="note('bank')">North</span>
  <div role="checkbox" class="hand" aria-checked="true" onclick="note('ticked')"><input type="checkbox" hidden><i></i>News</div>
  <input type="radio" name="way" hidden><div class="hand" onclick="note('shipped')"><i></i>By sea</div>
  <input aria-label="Filter" onkeyup="note('filtered ' + this.value)">
  <div onmouseenter="note('entered')" onclick="note('opened')" role="menuitem">More</div>
  <div id="cell" onmouseenter="this.innerHTML = BOX"></div>
  <script>
    const note = what => { document.title += ' ' + what; };
    const BOX = '<input type="checkbox" aria-label="Open" onclick="note(this.type)">';
    cell.innerHTML = BOX;
  </script>`;

test.each([['trusted input'], ['scripts']])(
  'what component sets hide behind what they draw can be used: %s',
  async how => {
    await using shop = await openShop(DRAWN);
    const { elements } = await shop.look();
    // The tick of News comes from the aria-checked of its outer element, as the hidden box inside
    // isn't ticked. The two together must give a single entry, or the agent would see two controls
    // for one choice.
    const names = elements.map(({ text, role, ticked }) => `${role} ${text}${ticked ? ' (ticked)' : ''}`);
    expect(names).toContain('checkbox News (ticked)');
    expect(names.filter(name => name.includes('News'))).toHaveLength(1);
    expect(names).toContain('combobox Bank');
    // Does one action and returns what the page noted during it. The title is emptied afterwards,
    // so that the notes of one call don't mix with those of the next. Where several elements have
    // the same name, the last one is taken.
    const use = async (action: 'click' | 'type', name: string, text?: string) => {
      const request = { action, index: elements.findLast(element => element.text === name)!.i, text };
      await (how === 'scripts'
        ? run(shop.page, buildActionScript(request))
        : executeAction(shop.send, request));
      const title = await shop.page.title();
      await shop.page.evaluate("document.title = ''");
      return title.trim();
    };
    // The input itself is clipped and covered by the drawn star. The click has to reach the outer
    // element, whose handler makes the note.
    expect(await use('click', '4 stars')).toBe('rated');
    expect(await use('click', 'City')).toBe('listed');
    expect(await use('click', 'Bank')).toBe('bank');
    expect(await use('click', 'By sea')).toBe('shipped');
    // The field notes its value whenever a key is released. A single note with the whole text
    // means that one release followed after the text was in the field, and not one for each
    // letter.
    expect(await use('type', 'Filter', 'tent')).toBe('filtered tent');
    // The menu item hears of the pointer entering before it is clicked, in this order, and just
    // once.
    expect(await use('click', 'More')).toBe('entered opened');
    // The cell replaces its checkbox when the pointer enters it. The click therefore has to find
    // the new one, because the node from the snapshot is gone by then.
    expect(await use('click', 'Open')).toBe('checkbox');
  },
);

test('controls with shadow roots are listed once, and belong to their record', async () => {
  // The host has a pointer cursor and the button in its shadow root is a control as well; both
  // cover the same area. Events from inside are reported to the list as coming from the host,
  // which is why the handler finds the name right in front of it.
  await using shop =
    await openShop(`<title></title><style>x-button { cursor: pointer }</style><div id="list"></div><script>
    customElements.define('x-button', class extends HTMLElement {
      constructor() { super().attachShadow({ mode: 'open' }).innerHTML = '<button style="padding: 0; border: 0"><slot></slot></button>'; }
    });
    const card = name => '<div><b>' + name + '</b> <x-button>Buy</x-button></div>';
    list.onclick = ({ target }) => { document.title += target.previousElementSibling.textContent; };
    list.innerHTML = card('Tent') + card('Stove') + card('Lamp');
  </script>`);
  const { elements } = await shop.look();
  // One entry remains for each card, and it is the inner button. Its record is found although the
  // name stands outside of the shadow root.
  expect(elements.map(({ tag, in: record }) => `${tag} ${record}`)).toEqual([
    'button Tent',
    'button Stove',
    'button Lamp',
  ]);
  await executeAction(shop.send, { action: 'click', index: elements[1]!.i });
  expect(await shop.page.title()).toBe('Stove');
  // The name of the second card changes outside of the shadow root, and that is enough to refuse
  // its button inside.
  await shop.page.evaluate("document.querySelectorAll('b')[1].textContent = 'Lamp'");
  await expect(executeAction(shop.send, { action: 'click', index: elements[1]!.i })).rejects.toThrow(
    '已变化',
  );
});

/** A frame of another site, such as an ad, that wants the keyboard all the time. */
const GREEDY = `<iframe src="data:text/html,<input id=field><script>setInterval(() => field.focus(), 1)</script>"></iframe>`;

test('no other frame and no other field gets what is typed, however often it takes the focus', async () => {
  await using shop =
    await openShop(`<title></title><input aria-label="Name" onkeydown="document.title += '.'">
    <div contenteditable aria-label="Note">old</div><input id="other">${GREEDY}`);
  // Gives the frame time to load and to start taking the focus, which it then does about every
  // millisecond.
  await shop.page.waitForTimeout(100);
  await shop.look();
  // The texts replace one another, so something left from the round before would show. The empty
  // one checks that clearing works against the greedy frame, too, and the one after it that an
  // emptied field can be filled again.
  for (const text of ['Ann', 'Bob', 'Cem', '', 'Dora']) {
    await shop.act('type', 'Name', { text });
    await shop.act('type', 'Note', { text });
    expect(await shop.page.getByLabel('Name').inputValue()).toBe(text);
    expect((await shop.page.getByLabel('Note').innerText()).trim()).toBe(text);
  }
  // The first entry of frames is the page itself, the second one is the greedy frame. None of the
  // typed texts may have ended up in its field.
  expect(await shop.page.frames()[1]!.locator('input').inputValue()).toBe('');
  // Filters look at their field when a key is pressed.
  expect(await shop.page.title()).toBe('.....');

  // The greedy frame goes, and now the page itself hands the focus on right after the field has
  // got it. Typing can't work then: it has to be reported as not applied, and the text must not go
  // to the other field.
  await shop.page.evaluate(
    "document.querySelector('iframe').remove(), document.querySelector('input').onfocus = () => queueMicrotask(() => other.focus())",
  );
  await expect(shop.act('type', 'Name', { text: 'Eve' })).rejects.toMatchObject({ code: 'TYPE_NOT_APPLIED' });
  expect(await shop.page.locator('#other').inputValue()).toBe('');
});

test('a slider that its page draws is moved by keys, says where it stops, and stops when it is told', async () => {
  // An arrow key moves the value by 3, starting at 3, and it ends at 300. There is no input behind
  // it, so its value can be read from aria-valuenow alone.
  await using shop = await openShop(`<div role="slider" tabindex="0" aria-label="Days" aria-valuenow="3"
    onkeydown="ariaValueNow = Math.min(300, +ariaValueNow + ({ ArrowLeft: -3, ArrowRight: 3 }[event.key] ?? 0))">
    o</div><input>`);
  await shop.look();
  const place = async () => Number(await shop.page.getByRole('slider').getAttribute('aria-valuenow'));
  const runIn = <Value>(script: string) => run<Value>(shop.page, script);
  // Typing into such a slider just reports that it is one; slide then does the moving through
  // scripts. isOver lets the caller end this early.
  const move = async (text: string, isOver = () => false) => {
    expect(await shop.act('type', 'Days', { text })).toEqual({ isSlider: true });
    return slide(runIn, { action: 'type', index: 0, text }, isOver);
  };
  // From 3 to 24 takes seven steps of 3, so the value is met exactly and there is no fault.
  expect(await move('24')).toEqual({});
  expect(await place()).toBe(24);
  // The slider stays at 300 however often the key is pressed. This has to end in a message with
  // the place it reached, and not in an endless loop.
  expect(await move('999')).toEqual({ fault: '滑块停在 300，无法移到该值' });
  // fill reports the slider as well and leaves its value alone. If it had moved it to 6, the last
  // check of this test would fail.
  expect(await fill(runIn, { action: 'type', index: 0, text: '6' })).toEqual({ isSlider: true });

  let looks = 0;
  // isOver says no twice and yes from the third time on. From 300, the way to 0 would take a
  // hundred steps, so a value above 250 shows that moving has stopped soon after.
  await move('0', () => looks++ > 1);
  expect(await place()).toBeGreaterThan(250);
});

test('a click moves the page only to what can’t be reached, and aims at it once it stands', async () => {
  // The list lies over the page, and turns to the other side of its field a moment after the page has moved.
  const cities = ['Bonn', 'Cologne', 'Essen'].map(
    city => `<div role="option" onclick="document.title += this.textContent">${city}</div>`,
  );
  await using shop = await openShop(`<!doctype html><title></title><body style="height: 3000px">
    <button type="button" style="position: absolute; top: 300px">City</button>
    <div id="list" style="position: absolute; top: 330px; width: 90px">${cities.join('')}</div>
    <button type="button" style="position: absolute; top: 2500px" onclick="document.title += 'Far'">Far</button>
    <script>
      const turn = () => { list.style.top = list.offsetTop === 330 ? 300 - list.offsetHeight + 'px' : '330px'; };
      onscroll = () => setTimeout(turn, 30);
    </script>`);
  await shop.look();
  // Cologne is in view, so the page has to stay where it is. Scrolling without need would make the
  // list turn over, away from the point that was aimed at.
  await shop.act('click', 'Cologne');
  expect(await shop.page.evaluate('scrollY')).toBe(0);
  await shop.act('click', 'Far');
  // After Far the page has been moved down, so it must move back up for Essen. The list turns over
  // 30 ms after the page has scrolled, and aiming before that would hit what was there earlier.
  // The title proves that the right city was clicked.
  await shop.act('click', 'Essen');
  expect(await shop.page.title()).toBe('CologneFarEssen');
});

test('a click arrives in frames and closed roots, and a box that it opens is no failure', async () => {
  await using shop = await openShop();
  await shop.look();
  // These stand for the page itself, a frame and a closed shadow root. Their handlers set
  // different titles, so a click that lands elsewhere can't pass for the right one.
  for (const [name, title] of [
    ['Details', 'tab'],
    ['Framed', 'framed'],
    ['Closed', 'closed'],
  ] as const) {
    await shop.act('click', name);
    expect(await shop.page.title()).toBe(title);
  }
  // Waiting starts before the click, as the event could otherwise be missed. The alert holds up
  // the page until it is accepted, which happens after act has returned, so act must not wait for
  // the page to go on.
  const box = shop.page.waitForEvent('dialog');
  await shop.act('click', 'Ask');
  await (await box).accept();
});

/** Both take their keys from a field that nobody sees: one keeps the last line in it, the other what it has in its cells. */
const KEY_CATCHERS = `<style>textarea { opacity: 0; position: absolute; z-index: -1 }</style>
  <div><textarea aria-label="Code">c</textarea><pre>a b c</pre></div>
  <div><div><textarea aria-label="Stock"></textarea></div><table><tr><td>Tent</td></tr></table></div>
  <script>
    const code = document.querySelector('textarea');
    const shown = document.querySelector('pre');
    const cell = document.querySelector('td');
    let isAll = false;
    const isDeletion = ({ key }) => key === 'Backspace' && isAll;
    document.onkeydown = event => {
      if (event.key === 'a') isAll = event.ctrlKey || event.metaKey;
      if (isDeletion(event)) (event.target === code ? shown : cell).textContent = '';
    };
    code.oninput = () => {
      shown.textContent = (isAll ? '' : 'a b ') + code.value;
      isAll = false;
    };
  </script>`;

test.each([['trusted input'], ['scripts']])(
  'nothing is deleted in front of an empty field: %s',
  async how => {
    // The field takes Backspace in front of an empty value as an order to delete something else,
    // here the title. Clearing a field that is already empty must therefore send no such key.
    await using shop = await openShop(`<title>red</title>
      <textarea aria-label="Tags" onkeydown="if (event.key === 'Backspace' && !value) document.title = ''"></textarea>`);
    await shop.look();
    const request = { action: 'type' as const, index: shop.find('Tags').i, text: '' };
    await (how === 'scripts'
      ? run(shop.page, buildActionScript(request))
      : executeAction(shop.send, request));
    expect(await shop.page.title()).toBe('red');
  },
);

test.each([['trusted input'], ['scripts']])(
  'hidden fields take the keys for a whole editor, but for no table whose cells are closed: %s',
  async how => {
    await using shop = await openShop(KEY_CATCHERS);
    await shop.look();
    const type = (name: string, text: string) => {
      const request = { action: 'type' as const, index: shop.find(name).i, text };
      return how === 'scripts'
        ? run(shop.page, buildActionScript(request))
        : executeAction(shop.send, request);
    };
    // The field holds just "c", while the editor shows "a b c". Replacing the field's own content
    // alone would give "a b new"; the editor drops its whole text when it has been told to select
    // all first.
    await type('Code', 'new');
    expect(await shop.page.locator('pre').innerText()).toBe('new');
    // In this table the same keys would clear a cell that the agent hasn't named. The request is
    // refused with the advice to click the cell first, and Tent stays.
    await expect(type('Stock', '')).rejects.toThrow('请先点击单元格');
    expect(await shop.page.locator('td').innerText()).toBe('Tent');
  },
);

test('editors that do by themselves what is typed hear of it from a script, too', async () => {
  await using shop = await openShop(`<title></title><div contenteditable aria-label="Note">old</div><script>
    document.querySelector('div').onbeforeinput = event => {
      event.preventDefault();
      document.title = event.inputType + ' ' + event.data;
    };
  </script>`);
  await shop.look();
  // The editor cancels the default and would do the change itself. The script has to announce the
  // text with a beforeinput event, and must then leave the content alone, or an editor of this
  // kind would end up with the text twice.
  await run(shop.page, buildActionScript({ action: 'type', index: shop.find('Note').i, text: 'new' }));
  expect(await shop.page.title()).toBe('insertText new');
  expect(await shop.page.getByLabel('Note').innerText()).toBe('old');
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
  // "New" in place of "Old" shows that the change was noticed, and " sent" that Enter has
  // submitted the form through its handler.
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
    // The editor keeps its text in a variable: what is typed is appended, unless everything was
    // selected by the keyboard before. It draws in the next frame of the animation, so its visible
    // text lags behind the input for a moment. The field itself is empty or has no value, and
    // can't tell whether typing has worked.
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
    // The second text is shorter and must replace the first one. Without selecting everything, the
    // editor would show both, one after the other.
    for (const text of ['let a;\nlet b;', 'let c;']) {
      await shop.act('type', 'Code', { text });
      expect(await shop.page.locator('pre').innerText()).toBe(text);
    }
  },
);

test('a busy page doesn’t do later what its agent has given up', async () => {
  await using shop = await openShop();
  await shop.look();
  // The clock stands 9 seconds back while both requests are made, and is right again when they are
  // carried out. They look as if they had waited in a busy page that long. The clock is set right
  // without an await in between, so act must take its time before its own first await.
  const before = vi.spyOn(Date, 'now').mockReturnValue(Date.now() - 9000);
  const clicked = shop.act('click', 'Details');
  const script = buildActionScript({ action: 'click', index: shop.find('Details').i });
  before.mockRestore();
  // Both ways refuse with the same code, and the title shows that the late click was not made up
  // for afterwards.
  await expect(clicked).rejects.toMatchObject({ code: 'PAGE_BUSY' });
  await expect(run(shop.page, script)).rejects.toMatchObject({ code: 'PAGE_BUSY' });
  expect(await shop.page.title()).toBe('Shop');
});

test('a page is read in parts, and moved where it can move', async () => {
  await using shop =
    await openShop(`<main>One 👍 <b>two</b><script>no</script><textarea>secret</textarea></main>
    <div id="list" style="height: 100px; overflow: auto"><p style="height: 900px">tall</p><button>Last</button></div>`);
  await shop.look();
  // Offsets and limits count UTF-16 units, in which the emoji has two. The texts of the script and
  // of the text area are not part of what is read.
  const read = (offset: number, limit: number) =>
    run<any>(shop.page, buildReadScript({ target: 'main', offset, limit }));
  // The emoji takes the places 4 and 5, so a limit of 5 would cut it in half. The part ends at 4
  // instead, and the next one starts with the whole emoji.
  expect(await read(0, 5)).toEqual({ text: 'One ', offset: 0, next_offset: 4, has_more: true });
  expect(await read(4, 100)).toEqual({ text: '👍 two', offset: 4, next_offset: 10, has_more: false });
  // An offset behind the end gives an empty part and no error; next_offset then names the end of
  // the text, which is 10.
  expect(await read(50, 9)).toEqual({ text: '', offset: 50, next_offset: 10, has_more: false });
  // What stands between the tags is no text.
  await shop.page.evaluate("document.querySelector('main').innerHTML = '<b>a</b>\\n      '.repeat(50)");
  expect(await read(0, 60)).toEqual({ text: 'a '.repeat(30), offset: 0, next_offset: 60, has_more: true });
  // The line breaks and spaces between the tags shrink to single spaces: 50 letters and 49 spaces
  // between them make 99, without a space at the end.
  expect(await read(60, 60)).toMatchObject({ next_offset: 99, has_more: false });
  const { i: index } = shop.find('Last');
  const scroll = (more: object) => run<any>(shop.page, buildActionScript({ action: 'scroll', ...more }));
  // The page as a whole has nothing to scroll, so the list is moved instead, and scope names what
  // has moved.
  expect(await scroll({ dy: 100 })).toMatchObject({ scrolled: true, scope: 'container', scrollTop: 100 });
  expect(await scroll({ index })).toMatchObject({ scrolled: true, scope: 'container' });
  // Showing the button has brought the list to its end. Nothing can go further down, which is said
  // as a result and not as an error.
  expect(await scroll({ dy: 600 })).toMatchObject({ scrolled: false, scope: 'none' });
});

test('a page can be waited for, also before it was looked at', async () => {
  await using shop = await openShop();
  // The token stands for the state of the page: it stays the same while nothing changes and
  // differs after the text was added. No snapshot has been taken up to here, so this wait must do
  // without one.
  const tokenOf = async () =>
    (await run<{ token: string }>(shop.page, buildWaitScript({ condition: 'stability' }))).token;
  const before = await tokenOf();
  expect(await tokenOf()).toBe(before);
  await shop.page.evaluate("document.body.append('Your order is on its way')");
  expect(await tokenOf()).not.toBe(before);
  const wait = async (request: object) =>
    (await run<{ matched: boolean }>(shop.page, buildWaitScript(request))).matched;
  // Upper and lower case and the number of spaces make no difference. A role narrows the search:
  // Details is a tab, so waiting for a button of this name finds nothing.
  expect(await wait({ condition: 'text', text: 'ORDER is  on' })).toBe(true);
  expect(await wait({ condition: 'text', text: 'Details', role: 'tab' })).toBe(true);
  expect(await wait({ condition: 'text', text: 'Details', role: 'button' })).toBe(false);
  await shop.look();
  const { i: index, fingerprint: expectedFingerprint } = shop.find('Details');
  // Waits for one element by its number and fingerprint, which needs the snapshot taken just
  // before. Both states are asked for, as a check that matched whatever it was given would
  // otherwise go unnoticed.
  const shown = (state: string) => wait({ condition: 'element', state, index, expectedFingerprint });
  expect([await shown('visible'), await shown('hidden')]).toEqual([true, false]);
});
