/*
 * Runs small inline pages in a real browser and checks which words of a page a snapshot ties to an
 * element, and whether a later action on that element still goes through. Most tests follow one
 * path: open a page, look at it, change its text by a script, then act on an element from that
 * look. The outcome is either success or the code STALE_ELEMENT, when the record around the
 * element has become another one. The tests share one browser, while each opens its own page with
 * `await using`, so the page is disposed of when the test ends, also after a failed expectation.
 */
import type { Browser } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { executeAction } from '../desktop/browser/actions.ts';
import type { PageSnapshot, SnapshotElement } from '../server/shared/records/browser.ts';
import {
  buildActionScript,
  buildUploadAwareSnapshotScript,
} from '../server/shared/rules/pageControl/index.ts';
import { launchBrowser } from '../testing/browser.ts';
import { openControlledPage, run } from '../testing/controlledPage.ts';

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
// The promise of `close` is returned, so the runner waits until the browser has shut down.
afterAll(() => browser.close());

type Opened = Awaited<ReturnType<typeof openControlledPage>>;
/** What comes of a click, with trusted input or by a script. */
async function click({ page, act, find }: Opened, text: string, how = 'trusted input') {
  // Both ways start from the element known by its text: the script gets its index, while `act` is
  // given the text itself. No new look is taken here, so a caller can change the page in between
  // and see whether the old knowledge still holds.
  const clicked =
    how === 'scripts'
      ? run(page, buildActionScript({ action: 'click', index: find(text).i }))
      : act('click', text);
  // A rejection is turned into its code, so tests can compare plain strings. An error without a
  // code gives undefined, which matches no expected outcome and fails the test.
  return clicked.then(
    () => 'done',
    ({ code }) => code,
  );
}

// The rows share no class that they all have, and the page adds an empty fourth row that is
// hidden. The names still have to reach both icons of a row, though these sit deeper, inside a
// span.
test('mails in a list of plain elements keep their buttons, whatever is unread or selected', async () => {
  await using shop = await openControlledPage(
    browser,
    `<!doctype html><title></title><style>i { cursor: pointer; display: inline-block; width: 9px; height: 9px }</style>
    <div id="list"></div><script>
      let mails = ['Ann', 'Bob', 'Cem'];
      const wipe = place => { document.title += mails[place]; mails.splice(place, 1); draw(); };
      const classes = ['mail unread', 'odd', 'mail selected odd'];
      const draw = () => mails.concat('').forEach((name, place) => {
        const row = list.children[place] ?? list.appendChild(document.createElement('div'));
        row.className = classes[place % 3];
        row.hidden = !name;
        row.firstChild ?? row.insertAdjacentHTML('beforeend', '<b></b><span><u><i class="mdi mdi-star"></i></u><u><i class="mdi mdi-delete" onclick="wipe(' + place + ')"></i></u></span>');
        row.firstChild.textContent = name;
      });
      draw();
    </script>`,
  );
  const { elements } = await shop.look();
  expect(elements.map(element => `${element.text}, in: ${element.in}`)).toEqual(
    ['Ann', 'Bob', 'Cem'].flatMap(name => [`mdi-star, in: ${name}`, `mdi-delete, in: ${name}`]),
  );
  // The six elements come in pairs, star before delete, so index 3 is the delete icon of Bob. Its
  // handler is fixed to place 1, whoever is shown there.
  const wipeBob = () => run(shop.page, buildActionScript({ action: 'click', index: elements[3]!.i }));
  // The page reuses its rows: with Dora in front, the second row now shows Ann, and the same icon
  // would wipe her mail. The element is unchanged in itself, so only the words around it can give
  // this away.
  await shop.page.evaluate("mails.unshift('Dora'), draw()");
  await expect(wipeBob()).rejects.toMatchObject({ code: 'STALE_ELEMENT' });
  await shop.page.evaluate('mails.shift(), draw()');
  // Bob is back in the second row, so the old index is good again without another look. The title
  // collects each name that is wiped; just 'Bob' proves that the refused click did nothing.
  await wipeBob();
  expect(await shop.page.title()).toBe('Bob');
});

// The nearest list item of a button holds nothing but the button. Its record has to come from the
// outer item, where the name stands.
test('buttons that stand in a list of their own belong to the row around that', async () => {
  const item = (name: string) =>
    `<li><b>${name}</b><ul><li><button type="button">Drop</button></li><li><a href="#">Edit</a></li></ul></li>`;
  await using shop = await openControlledPage(browser, `<ul>${item('Ann')}${item('Bob')}</ul>`);
  const { elements } = await shop.look();
  expect(elements.map(element => element.in)).toEqual(['Ann', 'Ann', 'Bob', 'Bob']);
  expect(await click(shop, 'Drop')).toBe('done');
  // Only the name in the outer row changes here; the inner list with the button stays as it was.
  await shop.page.evaluate("document.querySelector('b').textContent = 'Cem'");
  expect(await click(shop, 'Drop')).toBe('STALE_ELEMENT');
});

// Bob's row is hidden by `visibility`, so Ann's is the only one to be seen. It must still count as
// one of several, so that a new name in it makes the old button stale.
test('a row stays one of a list while the others are hidden', async () => {
  const item = (name: string, more = '') =>
    `<div class="mail" ${more}><b>${name}</b> <i style="cursor: pointer">Drop</i></div>`;
  await using shop = await openControlledPage(
    browser,
    item('Ann') + item('Bob', 'style="visibility: hidden"'),
  );
  await shop.look();
  await shop.page.evaluate("document.querySelector('b').textContent = 'Cem'");
  expect(await click(shop, 'Drop')).toBe('STALE_ELEMENT');
});

const row = (...cells: string[]) => cells.map(cell => `<td>${cell}</td>`).join('');

// Each case gives the cells of the first row before and after a change, and what a click on its
// button should then come to. Cells that tell a row from the others weigh more than those that
// vary by nature: 'Open' may become 'Closed', as the second row says 'Open' too, but '#41' may not
// become '#43'.
test.each([
  [
    'another ticket that begins alike',
    ['High', '#41', 'Server is down', 'Open'],
    ['High', '#43', 'Fire alarm', 'Open'],
    'STALE_ELEMENT',
  ],
  [
    'another one of the same name',
    ['High', '#41', 'Fire alarm', 'Open'],
    ['High', '#43', 'Fire alarm', 'Open'],
    'STALE_ELEMENT',
  ],
  [
    'a state that others have',
    ['High', '#41', 'Server is down', 'Open'],
    ['High', '#41', 'Server is down', 'Closed'],
    'done',
  ],
  [
    'an age and a price',
    ['Ann', 'Tent', '23.80 €', '3 minutes ago'],
    ['Ann', 'Tent', '21 €', '4 minutes ago'],
    'done',
  ],
  ['an amount', ['Tent', '3 left', '120'], ['Tent', '2 left', '119'], 'done'],
  [
    'another mail of the same sender',
    ['Bob', 'Lunch?', '09:41'],
    ['Bob', 'Invoice', '10:02'],
    'STALE_ELEMENT',
  ],
  ['another offer', ['12 min', '9 €'], ['21 min', '14 €'], 'STALE_ELEMENT'],
  ['a later hour', ['Bob', 'free', '09:30'], ['Bob', 'free', '11:00'], 'STALE_ELEMENT'],
])('a row is the same or not when it changes by %s', async (_what, before, after, outcome) => {
  // The second row repeats values such as 'High', 'Open', 'Bob' and 'free', which thereby can't
  // identify the first one. In the case of the later hour, that leaves 09:30 as the one cell that
  // sets the row apart, so 11:00 there means another row.
  const others = row('High', '#42', 'Printer', 'Open') + row('Bob', 'free', '08:00');
  const button = '<td><button type="button">Close</button></td>';
  await using shop = await openControlledPage(
    browser,
    `<table><tr>${row(...before)}${button}</tr><tr>${others}${button}</tr></table>`,
  );
  await shop.look();
  // This is the button in the first row, whose cells are rewritten next.
  const index = 0;
  // The new texts go into the cells by place. They must be as many as before: one more would
  // overwrite the cell that holds the button.
  await shop.page.evaluate(
    `${JSON.stringify(after)}.forEach((text, place) => { document.querySelector('tr').cells[place].textContent = text; })`,
  );
  const clicked = run(shop.page, buildActionScript({ action: 'click', index }));
  expect(
    await clicked.then(
      () => 'done',
      ({ code }) => code,
    ),
  ).toBe(outcome);
});

test.each([['trusted input'], ['scripts']])(
  'a button outside of lists belongs to what its card is about: %s',
  async how => {
    await using shop = await openControlledPage(
      browser,
      `<header><h2>News of today</h2><button type="button">Close</button></header>
      <div><h3 id="month">January</h3><button type="button" onclick="month.textContent += '+'">Next month</button></div>
      <div><p id="who">Ann asks for 500 €</p><p id="seen">Seen by Cem</p><button>Approve</button></div>
      <form onsubmit="return false"><h3 id="title">New contact</h3><input aria-label="Name"><p id="more">Fill in a name</p><button>Save</button></form>`,
    );
    const { elements } = await shop.look();
    // Elements without a record drop out through the empty array. So neither the headline of the
    // page nor the month counts as what a button is about.
    expect(elements.flatMap(element => element.in ?? [])).toEqual(['Ann asks for 500 €', 'New contact']);
    // Ids serve as global variables in the page. Both of these texts stand in a card but aren't
    // its subject, so the clicks that follow must go through.
    await shop.page.evaluate("seen.textContent = 'Seen by Dora', more.textContent = 'That is long enough'");
    // 'Next month' is clicked twice because it changes the heading beside it: January becomes
    // 'January+' with the first click, and the second must not be refused for that.
    for (const name of ['Approve', 'Save', 'Next month', 'Next month']) {
      expect(await click(shop, name, how)).toBe('done');
    }
    // Now the subjects themselves change, the first paragraph of one card and the heading of the
    // form, and the same buttons are refused.
    await shop.page.evaluate("who.textContent = 'Bob asks for 500 €', title.textContent = 'Edit Bob'");
    expect(await click(shop, 'Approve', how)).toBe('STALE_ELEMENT');
    expect(await click(shop, 'Save', how)).toBe('STALE_ELEMENT');
  },
);

// The title of the second card isn't beside its button but in a separate block above. That block
// also holds a count, which may go from 3 to 4 without harm, and a notice next to the first card
// may vanish altogether.
test('a card is also told from the next by a title in a head of its own, but not by what changes beside it', async () => {
  await using shop = await openControlledPage(
    browser,
    `<main><div id="news">Ann has joined</div><div><p>Drives are full</p><button>Tidy up</button></div></main>
    <main><div><b id="title">Request of Ann</b> <i id="count">3</i></div>
      <div><p>wants access to the drive</p><button>Approve</button></div></main>`,
  );
  await shop.look();
  await shop.page.evaluate("news.remove(), count.textContent = '4'");
  expect(await click(shop, 'Tidy up')).toBe('done');
  expect(await click(shop, 'Approve')).toBe('done');
  await shop.page.evaluate("title.textContent = 'Request of Ben'");
  expect(await click(shop, 'Approve')).toBe('STALE_ELEMENT');
});

test.each([['trusted input'], ['scripts']])(
  'a number that runs on beside a button is no reason to refuse, unless it names what the button is for: %s',
  async how => {
    // The middle value is put as markup into a paragraph, so '</p><p>' makes two of them. Each
    // holds 100, the number that the page counts up from. 'Score 100' may run on, but 'Order 100'
    // names the thing to approve, and another number there means another order.
    const cards: [button: string, says: string, outcome: string][] = [
      ['Stop', '00:100.5', 'done'],
      ['Cancel', 'Importing contact 100 of 900…', 'done'],
      ['Angemeldet bleiben', 'Ihre Sitzung endet in 100 Sekunden.', 'done'],
      ['立即抢购', '距结束仅剩 100 秒', 'done'],
      ['Jump', 'Score: <b>100</b>', 'done'],
      ['Fire', 'Score 100', 'done'],
      ['Approve', 'Order 100</p><p>Two tents', 'STALE_ELEMENT'],
      ['Reject', 'Invoice <b>100</b></p><p>Two tents', 'STALE_ELEMENT'],
      ['批准', '订单 100 待审批', 'STALE_ELEMENT'],
      ['Accept', 'Pedido 100', 'STALE_ELEMENT'],
    ];
    await using shop = await openControlledPage(
      browser,
      cards.map(([button, says]) => `<div><p>${says}</p><button>${button}</button></div>`).join(''),
    );
    await shop.look();
    // The text nodes are picked once, also those inside a `<b>`, and then edited in place. Every
    // 60 ms the last count is replaced by the next, so '00:100.5' turns into '00:101.5'.
    await shop.page.evaluate(`(() => {
      const numbers = [...document.querySelectorAll('p')].flatMap(p => [...p.childNodes].map(node => node.firstChild ?? node))
        .filter(node => node.data.includes('100'));
      let count = 100;
      setInterval(() => { count++; for (const node of numbers) node.data = node.data.replace(count - 1, count); }, 60);
    })()`);
    // Clicks by scripts may all be over before the first number has changed.
    await shop.page.waitForTimeout(150);
    for (const [button, , outcome] of cards) {
      // The button is part of both values so that a failure tells which card it was.
      expect([button, await click(shop, button, how)]).toEqual([button, outcome]);
    }
  },
);

// Three lists change at the same pace and differ in how. Timers keep their names while the time
// runs. Trades move down a row: 77, 70, 63 pieces become 84, 77, 70. Rides get new numbers
// throughout: 21, 38, 55 miles become 72, 89, 16.
test('a clock runs on in a row of a list, too, but not where the list moves on', async () => {
  const rows = (button: string) => `<li><b></b> <button type="button">${button}</button></li>`.repeat(3);
  await using shop = await openControlledPage(
    browser,
    `<!doctype html><title></title><ul id="timers">${rows('Stop')}</ul><ul id="trades">${rows('Copy')}</ul>
    <ul id="rides">${rows('Take')}</ul>`,
  );
  await shop.page.evaluate(`(() => {
    let count = 100;
    const say = (list, texts) => texts.forEach((text, row) => { list.children[row].firstChild.textContent = text; });
    const tick = () => {
      count++;
      say(timers, ['Tea', 'Eggs', 'Rice'].map((name, row) => name + ' 02:' + (count + row * row)));
      say(trades, [0, 1, 2].map(age => 'Ann sold ' + (count - age) * 7 % 90 + ' pieces'));
      say(rides, [0, 1, 2].map(row => 'Ride of ' + (count * 3 + row) * 17 % 90 + ' miles'));
    };
    onclick = ({ target }) => { document.title += target.parentNode.textContent.split(' ')[0]; };
    tick();
    setInterval(tick, 200);
  })()`);
  const { elements } = await shop.look();
  // The page ticks every 200 ms, so at least one change falls between the look and the first
  // click.
  await shop.page.waitForTimeout(300);
  // The buttons of a list share one word, so they are pressed by index instead of by text.
  const press = ({ i: index }: SnapshotElement) => executeAction(shop.send, { action: 'click', index });
  for (const timer of elements.slice(0, 3)) await press(timer);
  for (const trade of elements.slice(3)) {
    await expect(press(trade)).rejects.toMatchObject({ code: 'STALE_ELEMENT' });
  }
  // The title gets the first word of the row for each click that lands. There is no 'Ann' or
  // 'Ride' in it, so the refused clicks never reached the page.
  expect(await shop.page.title()).toBe('TeaEggsRice');
});

test('what comes next where a clock runs is told from it by its other numbers', async () => {
  await using shop = await openControlledPage(
    browser,
    '<p><b id="caller">+49 30 4711</b>, waiting <b id="clock"></b></p><button>Answer</button>',
  );
  await shop.page.evaluate(`(() => {
    let count = 100;
    setInterval(() => { clock.textContent = '02:' + count++; }, 100);
  })()`);
  // The clock has to be running before the look, and the second wait lets it move on after that.
  // So its change is known as that of a clock by the time of the click.
  await shop.page.waitForTimeout(200);
  await shop.look();
  await shop.page.waitForTimeout(200);
  expect(await click(shop, 'Answer')).toBe('done');
  // The digits of the caller stand in the same sentence as the clock, but they name who is
  // answered. A running number beside them must not excuse their change.
  await shop.page.evaluate("caller.textContent = '+49 30 5822'");
  expect(await click(shop, 'Answer')).toBe('STALE_ELEMENT');
});

test('a counter may take uneven steps, as long as they are small', async () => {
  await using shop = await openControlledPage(
    browser,
    '<p id="state">Importing contact 100 of 900…</p><button>Cancel</button>',
  );
  await shop.look();
  // `pop` takes the steps from the end, so the count goes 101, 105, 108, 113, 115. They last for
  // 4.5 seconds; a sixth tick would find no step and write NaN, so the click has to be over by
  // then.
  await shop.page.evaluate(`(() => {
    const steps = [2, 5, 3, 4, 1];
    let count = 100;
    setInterval(() => { state.textContent = 'Importing contact ' + (count += steps.pop()) + ' of 900…'; }, 900);
  })()`);
  await shop.page.waitForTimeout(1000);
  expect(await click(shop, 'Cancel')).toBe('done');
});

// The number rises by one, just as a counter does, but then stands still. Without further steps it
// can't be told from the next photo, and dropping the wrong one is what the refusal prevents.
test('what has changed once beside a button may be the next one of its kind', async () => {
  await using shop = await openControlledPage(
    browser,
    '<p id="who">Photo 3 of 9 is blurred</p><button>Drop</button>',
  );
  await shop.look();
  await shop.page.evaluate("who.textContent = 'Photo 4 of 9 is blurred'");
  expect(await click(shop, 'Drop')).toBe('STALE_ELEMENT');
});

// Both icons of a mail have the pointer as their computed cursor, since they inherit it from the
// row. Only the trash icon has a rule of its own for it, and that one is in a layer. The content
// policy also bars style elements without the nonce.
test('icons with a job of their own are listed in rows that can be clicked, and what decorates them isn’t', async () => {
  const mail = (name: string) => `<div class="mail"><i class="icon-letter"></i><b>${name}</b>
    <i class="icon-trash own"></i><span>Lunch?</span></div>`;
  await using shop = await openControlledPage(
    browser,
    `<!doctype html><meta http-equiv="Content-Security-Policy" content="style-src 'nonce-a'"><title></title>
    <style nonce="a">
      i { display: inline-block; width: 9px; height: 9px }
      .mail { position: relative; width: 200px; cursor: pointer !important }
      .icon-trash { position: absolute; left: 50px; width: 100px; height: 18px }
      @layer { .own { cursor: pointer } }
    </style>${mail('Ann')}${mail('Bob')}<script>
      onclick = ({ target }) => { document.title += target.matches('.own') ? 'wiped.' : 'opened.'; };
      let seen = 0;
      const note = changes => { seen += changes.filter(({ attributeName }) => !/^data-vnx/.test(attributeName)).length; };
      new MutationObserver(note).observe(document, { subtree: true, childList: true, attributes: true });
    </script>`,
  );
  const { elements } = await shop.look();
  // Ten characters are just the length of 'Ann Lunch?' and 'icon-trash'; what may follow them
  // isn't checked.
  expect(elements.map(element => `${element.text.slice(0, 10)}, in: ${element.in}`)).toEqual([
    'Ann Lunch?, in: undefined',
    'icon-trash, in: Ann, Lunch?',
    'Bob Lunch?, in: undefined',
    'icon-trash, in: Bob, Lunch?',
  ]);
  // The page counts changes to its nodes and attributes, except attributes that begin with
  // data-vnx. Two zeros mean that looking left no other trace and no added style sheet.
  expect(await shop.page.evaluate('[seen, document.adoptedStyleSheets.length]')).toEqual([0, 0]);
  const press = ({ i: index }: SnapshotElement) => executeAction(shop.send, { action: 'click', index });
  // The trash icon spans 50 to 150 of the row's 200 pixels and so lies across its middle. The row
  // must be clicked beside it, or the title would say 'wiped.' first.
  await press(elements[0]!);
  await press(elements[3]!);
  expect(await shop.page.title()).toBe('opened.wiped.');
});

test('icons are named by what is in them, and only a wary look takes one without words for a change', async () => {
  const icon = (inside: string) => `<button type="button">${inside}</button>`;
  await using shop = await openControlledPage(
    browser,
    [
      icon('<span role="img" aria-label="Copy"></span>'),
      icon('<svg><title>Print</title></svg>'),
      icon('<i class="fa-solid fa-trash fa-lg"></i>'),
      icon('<i class="v-icon notranslate mdi mdi-pencil"></i>'),
      icon('<i class="trash icon"></i>'),
      icon('<svg class="lucide lucide-archive i--14"></svg>'),
      '<button type="button" class="p-button p-button-icon-only"><span class="p-icon pi pi-trash"></span></button>',
      icon('<svg class="MuiSvgIcon-root MuiSvgIcon-fontSizeMedium" data-testid="DeleteIcon"></svg>'),
      icon('<i></i>'),
      icon('Next'),
    ].join(''),
  );
  const { elements } = await shop.look();
  // These are the parts expected to serve as names: of 'fa-solid fa-trash fa-lg' the one that
  // tells the picture, not those for style or size. For one icon it comes from the test id instead
  // of a class.
  const classes = ['fa-trash', 'mdi-pencil', 'trash', 'lucide-archive', 'pi-trash', 'DeleteIcon'];
  const names = ['Copy', 'Print', ...classes, '', 'Next'];
  expect(elements.map(({ text }) => text)).toEqual(names);
  expect(elements.filter(({ sensitive }) => sensitive)).toEqual([]);
  // The second argument makes the look a wary one. The slice leaves out Copy, Print and Next,
  // which have real words; names taken from classes count as none, and neither does the empty one.
  const wary = await run<PageSnapshot>(shop.page, buildUploadAwareSnapshotScript({}, true));
  expect(wary.elements.filter(({ sensitive }) => sensitive).map(({ text }) => text)).toEqual(
    names.slice(2, -1),
  );
});

test('a snapshot finds elements by the words of their record, however a page has split them', async () => {
  const invoices = Array.from(
    { length: 300 },
    (_, number) => `<li>Invoice ${number} <button>Send</button></li>`,
  );
  await using shop = await openControlledPage(
    browser,
    `<ul>${invoices.join('')}</ul><p role="option"><mark>Neth</mark>erlands</p>`,
  );
  // The button itself says just 'Send', so the match must come from its record, and regardless of
  // case. An array in `toMatchObject` has to agree in length, so 'Invoice 250' is the single hit
  // among 300.
  expect(await shop.look({ text: 'invoice 250' })).toMatchObject({
    elements: [{ text: 'Send', in: 'Invoice 250' }],
  });
  expect((await shop.look({ text: 'Netherlands' })).elements).toHaveLength(1);
});

// The cover fills the window, so a click at the button would hit that instead. Its own words go
// into the message, which lets an agent find and close it.
test('an agent hears what lies over an element, and when only the user can take it away', async () => {
  const cover = 'style="position: fixed; inset: 0"';
  await using shop = await openControlledPage(
    browser,
    `<button type="button">Buy</button><div ${cover}><h2>Our newsletter</h2><p>Every week</p></div>`,
  );
  await shop.look();
  await expect(shop.act('click', 'Buy')).rejects.toThrow('目标被“Our newsletter Every week”遮挡');
  // A frame with a data URL has an origin of its own, so the page can't reach into it. The message
  // then says that only the user can close it.
  await shop.page.evaluate(
    `document.querySelector('div').outerHTML = '<iframe src="data:text/html,Cookies" ${cover}></iframe>'`,
  );
  await expect(shop.act('click', 'Buy')).rejects.toThrow('只有用户能关闭它');
});

// The two colours have no role and can be told just by their `tabindex` inside a positioned box;
// 'Help' has the same attribute outside of one and isn't listed. The switch is ticked by
// `aria-checked`, though its native state is unchecked.
test('choices that only the keyboard can tell are listed, and a switch says what it shows', async () => {
  await using shop = await openControlledPage(
    browser,
    `<div style="position: absolute"><div tabindex="0">red</div><div tabindex="0">blue</div></div><div tabindex="0">Help</div>
    <input type="checkbox" role="switch" aria-checked="true" aria-label="News">`,
  );
  const { elements } = await shop.look();
  expect(elements.map(({ text, ticked }) => [text, ticked])).toEqual([
    ['red', undefined],
    ['blue', undefined],
    ['News', true],
  ]);
});

// 'Paris' is there twice, as the value of the field and as an option. That mustn't make the option
// look for a name in its neighbour 'Rome'; without a name for the list it has none.
test('a choice isn’t named by the one beside it, where it is shown in its field, too', async () => {
  await using shop = await openControlledPage(
    browser,
    `<div>City <button type="button">Paris</button></div>
    <ul role="listbox"><li role="option">Paris</li><li role="option">Rome</li></ul>`,
  );
  const { elements } = await shop.look();
  expect(elements.map(element => [element.text, element.in])).toEqual([
    ['Paris', 'City'],
    ['Paris', undefined],
    ['Rome', undefined],
  ]);
});

// Both Oslo and Bonn occur twice. Oslo is told apart by the field that controls its list, or by
// the label of the list. The lists of Bonn have neither, and the status text or the table head
// nearby must not stand in for it.
test('a choice that another list has, too, is named by its own list, or not at all', async () => {
  const list = (name: string, more = '') =>
    `<div><span aria-live="polite">No selected item</span><ul role="listbox" ${more}><li role="option">${name}</li></ul></div>`;
  await using shop = await openControlledPage(
    browser,
    `<main><table><tr><th>Code</th></tr></table><label>City <input role="combobox" aria-controls="cities"></label>
    ${list('Oslo', 'id="cities"')}${list('Bonn')}</main>
    <aside>${list('Oslo', 'aria-label="Offices"')}${list('Bonn')}</aside>`,
  );
  const { elements } = await shop.look();
  expect(elements.map(element => [element.text, element.in])).toEqual([
    ['City', undefined],
    ['Oslo', 'City'],
    ['Bonn', undefined],
    ['Oslo', 'Offices'],
    ['Bonn', undefined],
  ]);
});

// The list with roles has no size and exists for screen readers, while the choices that can be
// clicked are plain elements next to it. The second popup isn't displayed, so its Oslo doesn't
// count as another one.
test('a choice that is only drawn is named by the list beside it for screen readers, not by the next choice', async () => {
  const choice = (name: string) => `<div class="choice" style="cursor: pointer"><b>${name}</b></div>`;
  const popup = (field: string, display: string) =>
    `<div><div style="display: ${display}"><div role="listbox" id="${field}" style="width: 0; height: 0; overflow: hidden">
    <div role="option">Oslo</div></div><div>${choice('Oslo')}${choice('Bonn')}</div></div></div>`;
  await using shop = await openControlledPage(
    browser,
    `<label>From <input role="combobox" aria-controls="from"></label>${popup('from', 'block')}${popup('to', 'none')}`,
  );
  // Each call looks anew, and the first element, the field itself, is left out.
  const places = async () => (await shop.look()).elements.slice(1).map(element => [element.text, element.in]);
  expect(await places()).toEqual([
    ['Oslo', undefined],
    ['Bonn', undefined],
  ]);
  // A link with the same word makes 'Oslo' ambiguous. From then on the choice needs a name, which
  // it gets from the field that controls the hidden list.
  await shop.page.evaluate("document.body.insertAdjacentHTML('beforeend', '<a href=\"/oslo\">Oslo</a>')");
  expect(await places()).toContainEqual(['Oslo', 'From']);
});

// On losing the focus, the field replaces a value that has a hyphen by 03/01/2027. So '2027-02-14'
// is typed but doesn't stay, and that has to be reported as not applied, while '02/14/2027' is
// kept.
test('days of several months are told apart, and a date that its field can’t read hasn’t arrived', async () => {
  const month = (name: string) =>
    `<div><p>${name}</p><div><b role="gridcell" tabindex="0">14</b></div></div>`;
  await using shop = await openControlledPage(
    browser,
    `<input aria-label="Day" aria-haspopup="dialog" onblur="if (/-/.test(value)) value = '03/01/2027'">
    <main>${month('January 2027')}${month('February 2027')}</main>`,
  );
  const { elements } = await shop.look({ text: '14' });
  expect(elements.flatMap(element => element.in ?? [])).toEqual(['January 2027', 'February 2027']);
  // The look above was narrowed to '14'; this one takes in the whole page, with the field to type
  // into.
  await shop.look();
  await expect(shop.act('type', 'Day', { text: '2027-02-14' })).rejects.toMatchObject({
    code: 'TYPE_NOT_APPLIED',
  });
  await shop.act('type', 'Day', { text: '02/14/2027' });
  expect(await shop.page.getByLabel('Day').inputValue()).toBe('02/14/2027');
});

// The radio button is clipped to a pixel and the star is drawn beside it, so the click has to land
// on the drawing. The handler ticks the radio only while it doesn't have the focus, so focusing it
// before the click would undo the choice.
test.each([['trusted input'], ['scripts']])('stars are clicked once, where they are drawn: %s', async how => {
  const hidden = 'position: absolute; width: 1px; height: 1px; overflow: hidden; clip: rect(0 0 0 0)';
  const star = (name: string) =>
    `<div style="position: relative; cursor: pointer"><span style="${hidden}"><input type="radio" name="stars" aria-label="${name}"></span><svg width="20" height="20" style="position: relative"><path d="M0 0h20v20H0z"/></svg></div>`;
  await using shop = await openControlledPage(browser, ['1 star', '2 stars'].map(star).join(''));
  // A click on the star that has the focus takes it back.
  await shop.page.evaluate(`onclick = ({ target }) => {
    const box = target.closest('div').querySelector('input');
    box.checked = document.activeElement !== box;
  }`);
  await shop.look();
  expect(await click(shop, '2 stars', how)).toBe('done');
  // The state is read from a fresh look, as the earlier one was taken before the click.
  await shop.look();
  expect(shop.find('2 stars').ticked).toBe(true);
});

// The field is one pixel high and fully transparent, but the box around it measures 200 by 30.
// That box opens on `mousedown`, so a bare click event wouldn't do; the title shows that the press
// arrived.
test('a list is opened where it is drawn, also while its field is too small to be seen', async () => {
  await using shop = await openControlledPage(
    browser,
    `<label for="tags">Tags</label><div style="position: relative; width: 200px; height: 30px" onmousedown="document.title = 'open'">
    <input id="tags" role="combobox" readonly style="position: absolute; width: 100px; height: 1px; padding: 0; border: 0; opacity: 0"></div>`,
  );
  await shop.look();
  expect(shop.find('Tags').role).toBe('combobox');
  expect(await click(shop, 'Tags')).toBe('done');
  expect(await shop.page.title()).toBe('open');
});
