/*
 * Drives the document editor in a browser against a running backend, and compares the Markdown
 * that is stored with what was typed, pasted, copied or taken back. A test opens its own
 * workbench, puts documents in over HTTP, acts on the page by keyboard, mouse or made-up clipboard
 * events, and then polls the API until the text is right. Agents are played by PATCH and DELETE
 * requests sent while the page is open. Since the page stores with a delay, an exact comparison
 * comes after a poll for the words typed last. Workbenches and backends are held with await using,
 * so they are also disposed when a test fails.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { textVersion } from '../server/shared/rules/text/textVersion.ts';
import { startBackend, type TestBackend, waitUntil } from '../testing/backend.ts';
import { openWorkbench, typeBlindly } from '../testing/browser.ts';

/**
 * Unpacked in two places: by atob inside the page for a pasted file, and by Buffer in Node for an
 * upload. The test with the API key expects a natural width of 1, so a picture put here instead
 * has to be one pixel wide.
 */
const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

/**
 * Without exact, a name would also match as a part of a longer one, and a locator that finds two
 * elements throws when it is pressed.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
/**
 * Pressing Enter on the entry leaves the mouse where it is. It also serves to come back from
 * another screen.
 */
const openDocs = (page: Page) => button(page, 'Knowledge').press('Enter');
/**
 * The field in which a formula is edited is a .ProseMirror as well, so while it is open this can
 * find two elements, and acting on it directly would throw.
 */
const editor = (page: Page) => page.locator('.ProseMirror');
const contentOf = async (backend: TestBackend, id: string): Promise<string> =>
  (await backend.json(`/api/docs/${id}`)).content;
/**
 * Asks the API again until the whole stored text satisfies the condition. A loose condition such
 * as includes('last') holds with the first save that has the word, so whatever is compared exactly
 * afterwards must have been typed before that word.
 */
const isStored = (backend: TestBackend, id: string, isRight: (content: string) => boolean) =>
  waitUntil(async () => isRight(await contentOf(backend, id)));
/**
 * Unlike change, this sends no version of the text it replaces, so it overwrites whatever is
 * stored at that moment.
 */
const write = (backend: TestBackend, id: string, content: string) =>
  backend.json(`/api/docs/${id}`, { method: 'PATCH', body: { content } });

/** Changes what is stored, and looks again when the page has stored something meanwhile. */
const change = (backend: TestBackend, id: string, ...changes: [RegExp, string][]) =>
  waitUntil(async () => {
    // Read anew in each attempt, because the page may have stored something since the last one.
    const before = await contentOf(backend, id);
    // The changes run in order, each on the result of the one before. A pattern without the g flag
    // replaces its first match only: /7/ to '8' touches one price, and /$/ adds behind the end of
    // the whole text, not of a line.
    const content = changes.reduce((text, change) => text.replace(...change), before);
    // Names the version the new text is based on. When the backend refuses the request, ok is
    // false and waitUntil starts over with fresh text.
    const body = { content, replaces: textVersion(before) };
    return (await backend.request(`/api/docs/${id}`, { method: 'PATCH', body })).ok;
  });

/**
 * The title sent is the same for each document. The tests find theirs in the list by the heading
 * in its content, such as 'Stock', so content without a heading has to be found in another way.
 */
async function addDoc(backend: TestBackend, content: string): Promise<string> {
  return (await backend.json('/api/docs', { body: { title: 'Notes', content } })).id;
}

/**
 * Control+End goes to the end of the document, wherever the cursor was. A '\n' in the text is
 * typed as Enter, and an empty text just moves the cursor.
 */
async function writeAtEnd(page: Page, text: string): Promise<void> {
  await editor(page).focus();
  await page.keyboard.press('Control+End');
  await page.keyboard.type(text);
}

/** What comes with a paste, by its type. */
const paste = (page: Page, data: Record<string, string>) =>
  page.evaluate(`(data => {
    const clipboardData = new DataTransfer();
    for (const [type, text] of Object.entries(data)) {
      if (type !== 'picture') clipboardData.setData(type, text);
      else {
        const bytes = Uint8Array.from(atob('${PIXEL}'), letter => letter.charCodeAt(0));
        clipboardData.items.add(new File([bytes], text, { type: 'image/png' }));
      }
    }
    // The browser tells a moment later where the cursor is; people are slower than that.
    document.dispatchEvent(new Event('selectionchange'));
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
    document.querySelector('.ProseMirror').dispatchEvent(event);
  })(${JSON.stringify(data)})`);

/** What the clipboard gets when everything is copied. */
async function copyAll(page: Page): Promise<Record<string, string>> {
  // Selects within whatever has the focus, so the cursor has to be in the text of the document
  // before this is called. The copy event is only dispatched: its DataTransfer starts out empty
  // and returns what the editor's handler put into it, without touching the clipboard of the
  // system.
  await page.keyboard.press('Control+a');
  return page.evaluate(`(() => {
    const clipboardData = new DataTransfer();
    const event = new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true });
    document.querySelector('.ProseMirror').dispatchEvent(event);
    return Object.fromEntries(clipboardData.types.map(type => [type, clipboardData.getData(type)]));
  })()`);
}

/** The editor is large, and a busy machine takes its time with it. */
const PATIENT = { timeout: 180_000 };

// The user is in the middle of filling a table when the document goes away, and goes on typing
// without looking. None of those keys may reach a search box, open a dialog, or change or delete
// the other document.
test(
  'whoever writes on in a document that an agent deletes writes, presses and deletes nothing else',
  PATIENT,
  async () => {
    await using workbench = await openWorkbench();
    const { page, backend } = workbench;
    const table = '# Stock\n\n| Tent | Pieces |\n| -- | -- |\n| Ridge | - |\n| Dome | - |';
    const gone = await addDoc(backend, table);
    const kept = await addDoc(backend, '# Contract\n\nDear');
    await openDocs(page);
    await button(page, 'Stock').press('Enter');
    // The name matches as a part, so both cells with a dash are found, and first() takes the one
    // of Ridge.
    await editor(page).getByRole('cell', { name: '-' }).first().click();
    await page.keyboard.type('5 pieces');
    await page.keyboard.press('Tab');
    await backend.json(`/api/docs/${gone}`, { method: 'DELETE' });
    // Once the notice is there the page knows of the deletion. Keys sent earlier could still go
    // into the open editor and would prove nothing.
    await page.getByText('Document deleted').waitFor();
    await typeBlindly(page, 'new ones⇥7 pieces⇥old ones⇥⏎ ⇥ ⇥⏎');
    await page.getByText('Select or create a document').waitFor();
    // The places where stray keys would show: words in the search box, or a dialog opened by an
    // Enter on a button.
    expect(await page.getByRole('searchbox').inputValue()).toBe('');
    expect(await page.getByRole('dialog').count()).toBe(0);

    // After a moment the keyboard works as ever.
    await page.waitForTimeout(1500);
    await page.keyboard.press('Tab');
    expect(await page.locator(':focus').count()).toBe(1);
    await button(page, 'New Document').press('Enter');
    await page.getByPlaceholder('Document title').waitFor();
    // Opening the dialog for a new document makes none yet, so only the contract is left.
    expect((await backend.json('/api/docs')).docs).toHaveLength(1);
    expect(await contentOf(backend, kept)).toBe('# Contract\n\nDear');
  },
);

test('neither a shortcut nor Escape ends the writing in a document that others delete', PATIENT, async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  const kept = await addDoc(backend, '# Contract\n\nDear');
  await openDocs(page);
  // Each round makes a Stock of its own, since the round also deletes it. The key pressed last
  // before the deletion is what differs, as neither undo nor Escape may make the page believe that
  // the user has stopped writing.
  for (const last of ['Control+z', 'Escape']) {
    const gone = await addDoc(backend, '# Stock\n\nTents');
    await button(page, 'Stock').press('Enter');
    await editor(page).getByText('Tents').click();
    await page.keyboard.type(' a');
    await page.keyboard.press(last);
    await backend.json(`/api/docs/${gone}`, { method: 'DELETE' });
    await editor(page).waitFor({ state: 'detached' });
    await typeBlindly(page, 'b ⏎⇥ ⇥⏎⇥ ⇥⏎');
    // Nothing has the focus although Tab was among the keys; otherwise an Enter behind it would
    // have pressed the button that Tab had reached.
    expect(await page.locator(':focus').count()).toBe(0);
    // Gives the page time to accept keys again before the next round opens its document with
    // Enter.
    await page.waitForTimeout(1500);
  }
  // An array in toMatchObject has to agree in length too, so this also shows that no document was
  // added.
  expect((await backend.json('/api/docs')).docs).toMatchObject([{ id: kept }]);
});

test(
  'code in a file of Windows is edited like any other, and all its lines end as before',
  PATIENT,
  async () => {
    await using workbench = await openWorkbench();
    const { page, backend } = workbench;
    const text = '# Start\n\n```\ncd shop\nnpm ci\nnpm start\n```\n\nThen wait';
    const id = await addDoc(backend, 'x');
    // One line ends in another way.
    const stored = text.replaceAll('\n', '\r\n').replace('\r\n', '\n');
    // The second replace has a string as its pattern and changes the first match only: the heading
    // ends in \n and the lines after it in \r\n.
    await write(backend, id, stored);
    await openDocs(page);
    await page.locator('.cm-line', { hasText: 'npm start' }).click();
    // Opening the document and putting the cursor into its code must not store anything, so the
    // mixed endings are still there.
    expect(await contentOf(backend, id)).toBe(stored);
    await page.keyboard.press('End');
    await page.keyboard.type(' --port 80');
    await page.keyboard.press('Enter');
    await page.keyboard.type('exxit');
    // The cursor starts behind 'exxit'. Two steps left put it between the second x and the i, and
    // Backspace takes that x, which leaves 'exit'.
    for (const key of ['ArrowLeft', 'ArrowLeft', 'Backspace']) await page.keyboard.press(key);
    await editor(page).getByText('Then wait').click();
    await page.keyboard.press('End');
    await page.keyboard.type('\nand see');
    await isStored(backend, id, content => content.includes('see'));
    // 'start' with a small s first occurs in 'npm start', not in the heading. The Enter typed
    // behind 'wait' begins a new paragraph, hence the blank line in the Markdown.
    const expected = text.replace('start', 'start --port 80\nexit').replace('wait', 'wait\n\nand see');
    // After an edit the whole text has \r\n, also behind the heading, where a single \n stood
    // before.
    expect(await contentOf(backend, id)).toBe(expected.replaceAll('\n', '\r\n'));
  },
);

test.each(['Backspace', 'Control+z'])(
  'code that is gone by %s leaves its writer in the document',
  PATIENT,
  async key => {
    await using workbench = await openWorkbench();
    const { page, backend } = workbench;
    const id = await addDoc(backend, '# Start\n\nGo');
    await openDocs(page);
    await editor(page).getByText('Go').waitFor();
    // Enter behind three backticks turns the paragraph into a code block, which has an editor of
    // its own.
    await writeAtEnd(page, '\n```\n');
    // Keys sent before the code has the focus would land in the paragraph instead.
    await page.locator('.cm-content:focus').waitFor();
    // The block may be gone before the third press. The presses left over and the words that
    // follow reach the document only if the focus has gone back to it.
    for (let tries = 0; tries < 3; tries++) await page.keyboard.press(key);
    await page.keyboard.type(' and then on');
    await isStored(backend, id, content => content.includes('and then on'));
  },
);

// Leaving for the chat takes the document off the screen, so its scroll position has to be
// remembered and set again once the text is back.
test('a long document stands where it was after a look at another screen', PATIENT, async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  await addDoc(backend, `# Diary\n\n${'Another day\n\n'.repeat(90)}`);
  await openDocs(page);
  await button(page, 'Diary').press('Enter');
  await editor(page).getByText('Another day').first().waitFor();
  // Takes the box that holds the editor, and rounds because scrollTop can be a fraction.
  const scrolled = () => page.locator('.doc:has(.milkdown)').evaluate(box => Math.round(box.scrollTop));
  // The wheel turns whatever lies under the mouse, so the mouse has to be over the text first.
  await editor(page).hover();
  await page.mouse.wheel(0, 1500);
  await waitUntil(async () => (await scrolled()) === 1500);
  await button(page, 'Chat').press('Enter');
  await openDocs(page);
  // Polled, since the text must have its height again before the box can scroll to 1500.
  await waitUntil(async () => (await scrolled()) === 1500);
});

test('whoever has finished a formula writes on behind it', PATIENT, async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  const id = await addDoc(backend, '# Start\n\nSee $a$ there');
  await openDocs(page);
  // A click on the formula opens the small field in which its source is edited.
  await editor(page).locator('[data-type="math_inline"]').click();
  await page.locator('.milkdown-latex-inline-edit .ProseMirror').click();
  // The browser tells a moment later where the cursor is; people are slower than that.
  const delay = 50;
  await page.keyboard.press('End', { delay });
  await page.keyboard.type('+b', { delay });
  await page.keyboard.press('Enter', { delay });
  // Enter finishes the formula, and the arrow takes the cursor to its right side. From '$a$' this
  // makes '$a+b$', and the next words must come between it and ' there', not inside the dollar
  // signs.
  await page.keyboard.press('ArrowRight', { delay });
  await page.keyboard.type(' and on', { delay });
  await isStored(backend, id, content => content.includes('See $a+b$ and on there'));
});

test('with the keyboard alone, a document is written, moved and found by a word in it', PATIENT, async () => {
  await using workbench = await openWorkbench();
  const { page, backend, problems } = workbench;
  await openDocs(page);
  await button(page, 'New Folder').press('Enter');
  await page.keyboard.type('Plans');
  await page.keyboard.press('Enter');
  await button(page, 'Plans').waitFor();
  await button(page, 'New Document').press('Enter');
  await page.getByPlaceholder('Document title').fill('Trip');
  await page.keyboard.press('Enter');
  await editor(page).getByRole('heading', { name: 'Trip' }).waitFor();

  await writeAtEnd(page, '\nThe blue kettle');
  // The value of picture becomes the file's name. The blank in it has to be encoded as %20, or the
  // Markdown link would end there.
  await paste(page, { picture: 'my kettle.png' });
  await editor(page).locator('img[src$="/assets/my%20kettle.png"]').waitFor();
  await writeAtEnd(page, '/table');
  // Enter chooses from the menu only once that is open; before, it would just break the line
  // behind '/table'.
  await page.locator('.milkdown-slash-menu').getByText('Table', { exact: true }).waitFor();
  await page.keyboard.press('Enter');
  await editor(page).getByRole('table').waitFor();
  // Typed without a click: the cursor must already be in the first cell of the new table, which
  // has three columns.
  await page.keyboard.type('Weight');

  const [doc] = (await backend.json('/api/docs')).docs;
  await isStored(backend, doc.id, content => content.includes('| Weight | | |'));
  expect(await contentOf(backend, doc.id)).toContain(
    'The blue kettle\n\n![1.00](./assets/my%20kettle.png)\n\n| W',
  );

  await button(page, 'Trip').focus();
  // The button next to the document in the order of Tab opens the menu with the folders.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await page.getByRole('menuitemradio', { name: 'Plans' }).press('Enter');
  await page.getByText('Document moved').waitFor();
  expect((await backend.json('/api/docs')).docs).toMatchObject([{ title: 'Trip', folder: 'Plans' }]);
  // The text has 'kettle' in small letters, so the search must not care about case.
  await page.getByPlaceholder('Full-text search...').fill('KETTLE');
  await page.locator('.results').getByRole('button', { name: 'Trip' }).waitFor();
  // The text says 'blue kettle'. The words have to be found in another order as well.
  await page.getByPlaceholder('Full-text search...').fill('kettle blue');
  await page.locator('.results').getByRole('button', { name: 'Trip' }).press('Enter');
  await page.getByPlaceholder('Full-text search...').fill('teapot');
  await page.getByText('No matching documents').waitFor();
  // Besides the visible results, the whole way must not have left any problem that the workbench
  // collects.
  expect(problems).toEqual([]);
});

test('what is typed into a new document is what its file holds', PATIENT, async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  const { keyboard } = page;
  await openDocs(page);
  // It is shown before the dialog has heard that it is made.
  await page.route('**/api/docs', async route => {
    // Answers to this address are held until the heading stands in the editor. The page therefore
    // has to show the new document without the answer to its own request, and the late answer must
    // not disturb what is typed then.
    const response = await route.fetch();
    await editor(page).getByRole('heading', { name: 'Costs' }).waitFor();
    await route.fulfill({ response });
  });
  await button(page, 'New Document').click();
  await keyboard.type('Costs');
  await keyboard.press('Enter');
  // The editor itself must have the focus, as the typing starts without a click.
  await editor(page).and(page.locator(':focus')).waitFor();
  // The stars and the underscore must be stored without backslashes. The second '- ' is typed in
  // an item that the list has already begun, and has to give one item 'two' rather than a list
  // within it.
  await keyboard.type('2 * 3 * 4 = 24, see https://example.com/a_b\n- one\n- two\n');
  await keyboard.press('Tab');
  // The first Enter begins another inner item, the second lifts the empty item to the outer list,
  // and the third leaves the list. Only then is '/table' typed in a paragraph.
  await keyboard.type('deeper\n\n\n/table');
  await page.locator('.milkdown-slash-menu').getByText('Table', { exact: true }).waitFor();
  await keyboard.press('Enter');
  // Tab goes from cell to cell and from the end of a row into the next: a, b and c fill the head,
  // d begins the first row.
  for (const text of ['a', 'b', 'c', 'd']) {
    await keyboard.type(text);
    await keyboard.press('Tab');
  }
  await editor(page).getByRole('cell', { name: 'd' }).click();
  await keyboard.press('End');
  await keyboard.type('!');
  // Shift+Enter breaks the line within the cell, stored as <br>. A plain Enter goes to the row
  // below, where f is typed, and from the last row out of the table, where 'last' becomes a
  // paragraph.
  await keyboard.press('Shift+Enter');
  await keyboard.type('e');
  await keyboard.press('Enter');
  await keyboard.type('f');
  await keyboard.press('Enter');
  await keyboard.type('last');
  const [{ id }] = (await backend.json('/api/docs')).docs;
  await isStored(backend, id, content => content.includes('last'));
  expect(await contentOf(backend, id)).toBe(
    '# Costs\n\n2 * 3 * 4 = 24, see https://example.com/a_b\n\n- one\n- two\n  - deeper\n\n| a | b | c |\n| :- | :- | :- |\n| d!<br>e | | |\n| f | | |\n\nlast',
  );
});

/** Programs break long lines, which is no end of a line. */
const WRAPPED = 'A line that is so long that some program has broken it in the\nmidst of its only sentence';

/** An item of a list as word processors write it. */
const item = (depth: number, sign: string, text: string) =>
  `<p class=MsoListParagraph style="mso-list:l0 level${depth} lfo1"><span style="mso-list:Ignore">${sign}<span>&nbsp; </span></span>${text}</p>`;

test('whatever is pasted keeps its lines, lists, cells and languages', PATIENT, async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  const id = await addDoc(backend, '# Notes\n\nlast');
  await openDocs(page);
  await editor(page).getByText('last').waitFor();
  // Pairs of what the clipboard holds and the Markdown it must become. All are pasted into one
  // document, so an entry also depends on the one before it: the list from the word processor is
  // written with * because the list above uses -, and two neighbouring lists with the same sign
  // would be read as one.
  const pasted: [Record<string, string>, string][] = [
    [
      { 'text/plain': 'Ann Miller\r\nMain Street 5\n12345 Town' },
      'Ann Miller\\\nMain Street 5\\\n12345 Town',
    ],
    [{ 'text/plain': WRAPPED }, WRAPPED],
    [{ 'text/plain': '- a\n- b' }, '- a\n- b'],
    [
      {
        'text/html':
          item(1, '·', 'one') + item(2, 'o', 'deeper') + item(1, '·', 'two') + item(1, '3.', 'three'),
      },
      '* one\n  - deeper\n* two\n\n3. three',
    ],
    [
      {
        'text/html':
          '<table><tr><td><table><tr><td colspan=2>a</td><td>b</td></tr><tr><td><p>1</p><p>2</p></td><td>3</td><td><ul><li>4<li>5</ul></td></tr></table></td></tr></table>',
        'text/plain': 'a',
      },
      '| a | | b |\n| :- | :- | :- |\n| 1<br>2 | 3 | 4<br>5 |',
    ],
    [{ 'text/html': '<ul><li><input type="checkbox" checked> a<li>b</ul>' }, '- [x] a\n- b'],
    [
      { 'text/html': '<div class="highlight highlight-source-js"><pre>let tea;\n</pre></div>' },
      '```js\nlet tea;\n```',
    ],
    [
      {
        'text/html':
          '<pre><div><span>sh</span><button>Copy</button></div><div><code>npm install\nnpm start\n</code></div></pre>',
      },
      '```\nnpm install\nnpm start\n```',
    ],
    [
      // What browsers copy of a part of some code.
      {
        'text/html': ['a', 'b']
          .map(name => `<div style="font-family: monospace; white-space: pre;">  let ${name};</div>`)
          .join(''),
      },
      '```\n  let a;\n  let b;\n```',
    ],
    [
      { 'text/html': '<pre><code><div>let cup;</div><div><br></div><div>let pot;</div></code></pre>' },
      '```\nlet cup;\n\nlet pot;\n```',
    ],
  ];
  // The first three pastes follow a paragraph, namely 'last', the address and the wrapped
  // sentence, and need an Enter to get a paragraph of their own.
  for (const [at, [data]] of pasted.entries()) {
    // Out of the code that was pasted before.
    await editor(page).getByText('last').click();
    // Below a list or table is an empty line already.
    await writeAtEnd(page, at < 3 ? '\n' : '');
    await paste(page, data);
  }
  await isStored(backend, id, content => content.includes('pot'));
  const texts = ['# Notes\n\nlast', ...pasted.map(([, text]) => text)];
  // One exact comparison for all pastes. In the table, for example, the outer table around a
  // single cell is dropped, the cell that spans two columns leaves an empty one beside it, and the
  // paragraphs or list items of a cell are joined by <br>.
  expect(await contentOf(backend, id)).toBe(texts.join('\n\n'));

  // The next words stand behind what was pasted, and below a table.
  await editor(page).getByText('last').click();
  await page.keyboard.press('End');
  await page.keyboard.press('Enter');
  await paste(page, { 'text/html': '<p>Costs</p><table><tr><td>c<td>d<tr><td>6<td>7</table>' });
  await page.keyboard.type('!');
  await isStored(backend, id, content =>
    content.includes('last\n\nCosts\n\n| c | d |\n| :- | :- |\n| 6 | 7 |\n\n!\n\nAnn Miller'),
  );
  // Pasted right behind the '!', with 'Ann Miller' still following. The cursor has to end in a
  // paragraph between the two, neither in the last cell nor in the address.
  await paste(page, { 'text/html': '<table><tr><td>e<td>f<tr><td>8<td>9</table>' });
  await page.keyboard.type('?');
  await isStored(backend, id, content => content.includes('| 8 | 9 |\n\n?\n\nAnn Miller'));

  // Word processors name a file of theirs, and have the picture beside it.
  await writeAtEnd(page, '');
  // The stored name is picture.png, taken neither from the address in the HTML nor from the file's
  // own name.
  await paste(page, { 'text/html': '<p><img src="file:///C:/Temp/1.png"></p>', picture: 'tea.png' });
  await isStored(backend, id, content => content.includes('![](./assets/picture.png)'));
});

test('steps are taken back once, also those in code', PATIENT, async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  const text = '# Notes\n\n```\nlet tea;\n```\n\nlast';
  const id = await addDoc(backend, text);
  await openDocs(page);
  await editor(page).getByText('last').waitFor();
  await writeAtEnd(page, ' word');
  await editor(page).locator('.cm-line').click();
  await page.keyboard.press('End');
  await page.keyboard.type(' let pot;');
  await isStored(backend, id, content => content.includes('pot') && content.includes('word'));
  // Presses left over must do nothing: undo stops at the text as it was loaded, and must not take
  // back the loading itself.
  for (let step = 0; step < 8; step++) await page.keyboard.press('Control+z');
  await isStored(backend, id, content => content === text);
  await editor(page).locator('.cm-line').click();
  // The code has its own cursor and keys, so undo is tried from there too, when nothing is left to
  // take back.
  for (let step = 0; step < 4; step++) await page.keyboard.press('Control+z');
  await page.keyboard.type('!');
  await isStored(backend, id, content => content.includes('!'));
  // Only the '!' may be new. It is taken out before comparing, so its place does not matter.
  expect((await contentOf(backend, id)).replace('!', '')).toBe(text);
});

test('all of a document can be copied into another, with its pictures', PATIENT, async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  const code = Array.from({ length: 120 }, (_, at) => `line ${at}`).join('\n');
  const text = `first\n\n<br />\n\n- [x] done\n-\n\n| a | b |\n| :- | :- |\n| 1 | |\n\n$$\na^2\n$$\n\n\`\`\`js\n${code}\n\`\`\`\n\n![1.00](./assets/dot.png)\n\nlast`;
  const id = await addDoc(backend, text);
  const body = new FormData();
  body.append('file', new File([Buffer.from(PIXEL, 'base64')], 'dot.png', { type: 'image/png' }));
  await backend.request(`/api/docs/${id}/assets`, { body });
  const other = await addDoc(backend, '# Other\n\nstart');
  await openDocs(page);
  // This text has no heading to go by, so its entry is found as the one that does not say 'Other'.
  await page.locator('.tree').getByRole('button').filter({ hasNotText: 'Other' }).first().press('Enter');
  await editor(page).getByText('last').click();
  const copied = await copyAll(page);
  expect(copied['text/plain']).toContain('line 119');
  await button(page, 'Other').press('Enter');
  await editor(page).getByText('start').waitFor();
  await writeAtEnd(page, '\n');
  await paste(page, copied);
  // The cursor must be at the end of the pasted text, so that ' word' joins its last paragraph.
  await page.keyboard.type(' word');
  await isStored(backend, other, content => content === `# Other\n\nstart\n\n${text} word`);
  // With the source its pictures go as well. The copy can still serve dot.png only if it got a
  // file of its own.
  await backend.json(`/api/docs/${id}`, { method: 'DELETE' });
  expect((await backend.request(`/api/docs/${other}/assets/dot.png`)).status).toBe(200);
});

test('an agent fills in prices in the table in which the user types and pastes', PATIENT, async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  const heads = '| Item | Notes | Price |\n| - | - | - |';
  const id = await addDoc(backend, `# Offer\n\n${heads}\n| Tea | | |\n| Cups | | |\n| | | |`);
  await openDocs(page);
  // Rows and columns count from 0, and row 0 is the head, so Tea is row 1 and the empty row is 3.
  const cell = (row: number, column: number) =>
    editor(page).getByRole('row').nth(row).getByRole('cell').nth(column);
  const fillIn = (...changes: [RegExp, string][]) => change(backend, id, ...changes);
  await cell(1, 1).click();
  await page.keyboard.type('green ');
  // The dot stops at the end of a line and the star is greedy, so the last bar of the row is the
  // one replaced: 'Tea | | |' becomes 'Tea | | 5 |'.
  await fillIn([/(Tea.*) \|/, '$1 5 |'], [/(Cups.*) \|/, '$1 7 |']);
  await cell(2, 2).getByText('7').waitFor();
  // The cursor is still behind 'green '. A Markdown cell does not keep a blank at its end, so the
  // blank has to survive the agent's change in the editor, or the words would run together.
  await page.keyboard.type('leaves');
  await cell(3, 0).click();
  // Two rows of two cells, as spreadsheets copy them. The quotes hold a cell with a line break
  // together, and the second row needs a new row in the table, as only one was empty.
  await paste(page, { 'text/plain': 'Pots\tblue\nPans\t"two\nsizes"' });
  await page.keyboard.type('!');
  await fillIn([/7/, '8'], [/$/, '\n\nSum: 13']);
  await editor(page).getByText('Sum').waitFor();
  // Goes behind the first '!', although the agent has changed the table and the text below it in
  // between; hence 'sizes!!'.
  await page.keyboard.type('!');
  await cell(2, 1).click();
  await paste(page, { picture: 'cup.png' });
  await cell(1, 0).click();
  await page.keyboard.press('End');
  // A cell holds no paragraphs, so the blank line becomes a single <br>.
  await paste(page, { 'text/plain': ', loose\n\nor in bags' });
  const rows =
    '| Tea, loose<br>or in bags | green leaves | 5 |\n| Cups | ![](./assets/cup.png) | 8 |\n| Pots | blue | |\n| Pans | two<br>sizes!! | |';
  await isStored(backend, id, content => content === `# Offer\n\n${heads}\n${rows}\n\nSum: 13`);
});

test(
  'what an agent writes arrives while the user types Chinese, and nobody loses a word',
  PATIENT,
  async () => {
    await using workbench = await openWorkbench();
    const { page, backend } = workbench;
    const id = await addDoc(backend, '---\ntags: [a]\n---\n\n# Notes\n\n* one\n* two\n\nlast');
    await openDocs(page);
    await editor(page).getByText('last').waitFor();
    // An input method cannot be played with ordinary key presses. The DevTools protocol can begin
    // a composition and change it, and insertText ends it.
    const input = await page.context().newCDPSession(page);
    await writeAtEnd(page, ' words ');
    await input.send('Input.imeSetComposition', { text: 'ni hao', selectionStart: 6, selectionEnd: 6 });
    // Changes the front matter, an item of the list and the end, but not the paragraph that is
    // being composed. These changes may show at once, without breaking the composition off.
    await write(backend, id, '---\ntags: [a, b]\n---\n\n# Notes\n\n* one\n* three\n\nlast\n\nfrom the agent');
    await editor(page).getByText('three').waitFor();
    await editor(page).getByText('from the agent').waitFor();
    await input.send('Input.insertText', { text: '你好' });
    const both = '---\ntags: [a, b]\n---\n\n# Notes\n\n* one\n* three\n\nlast words 你好\n\nfrom the agent';
    await isStored(backend, id, content => content === both);

    // Both in one line: both versions stay, and the user hears of it.
    await editor(page).getByText('three').click();
    await page.keyboard.press('End');
    await page.keyboard.type(' mine');
    await write(backend, id, both.replace('three', 'four').replace('Notes', 'News'));
    await page.getByText('Somebody else has changed "News" where you are writing').waitFor();
    // The user's line comes first and the agent's below it, while the heading, which only the
    // agent changed, is simply taken over.
    const kept = both.replace('* three', '* three mine\n* four').replace('Notes', 'News');
    await isStored(backend, id, content => content === kept);

    // What changes the paragraph of a word that is being composed waits for its end, or its beginning would stay there.
    await writeAtEnd(page, '\n');
    await input.send('Input.insertText', { text: '我们提供以下产品' });
    await isStored(backend, id, content => content.includes('产品'));
    await input.send('Input.imeSetComposition', { text: 'qing', selectionStart: 4, selectionEnd: 4 });
    // Set up before the change, or the page's request could be answered before anyone listens. It
    // shows that the page has fetched the agent's text during the composition.
    const hasLooked = page.waitForResponse(
      response => response.url().endsWith(`/api/docs/${id}`) && response.request().method() === 'GET',
    );
    await change(backend, id, [/提供/, '很高兴提供']);
    await hasLooked;
    // Nothing is to happen yet, for which it gets the time.
    await page.evaluate('new Promise(resolve => setTimeout(resolve, 200))');
    await input.send('Input.imeSetComposition', { text: 'qing w', selectionStart: 6, selectionEnd: 6 });
    await input.send('Input.insertText', { text: '请问' });
    // The agent's words have arrived in the middle of the paragraph, the chosen ones stand at its
    // end, and nothing of 'qing' is left.
    await isStored(backend, id, content => content.endsWith('\n我们很高兴提供以下产品请问'));
  },
);

test(
  'what is typed quickly stands where it was typed, also behind a link and below the view',
  PATIENT,
  async () => {
    await using workbench = await openWorkbench();
    const { page, backend } = workbench;
    const paragraphs = Array.from({ length: 150 }, (_, at) => `Paragraph ${at}`);
    // The document ends in a link, and is long enough for its end to lie far below the view.
    const start = ['# Notes', ...paragraphs, 'See [it](https://example.com)'].join('\n\n');
    const id = await addDoc(backend, start);
    await openDocs(page);
    await editor(page).getByText('Paragraph 0').waitFor();
    const lines = Array.from({ length: 30 }, (_, at) => `line${at}`);
    await writeAtEnd(page, ` again\n${lines.join('\n')}`);
    // 'two' becomes the second item by Enter alone, and the empty item after it ends the list. The
    // third dash makes a rule, so 'end' has to land in a new paragraph below it.
    await page.keyboard.type('\n- one\ntwo\n\n---end');
    await isStored(backend, id, content => content.includes('end'));
    const written = [`${start} again`, ...lines, '- one\n- two', '---', 'end'];
    expect(await contentOf(backend, id)).toBe(written.join('\n\n'));
  },
);

test('what was typed while the backend was away is stored when it is back', PATIENT, async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  const id = await addDoc(backend, '# Notes\n\nfirst');
  await addDoc(backend, '# Other');
  await openDocs(page);
  await editor(page).getByText('first').waitFor();
  // SIGKILL leaves the backend no time to finish anything.
  await backend.stop('SIGKILL');
  await writeAtEnd(page, ' and second');
  await page.getByText('Save failed:').waitFor();
  await page.getByText('Unsaved changes').waitFor();
  // Going to the other document and back must not lose the words, although the backend cannot be
  // asked for them.
  await button(page, 'Other').press('Enter');
  await button(page, 'Notes').press('Enter');
  await editor(page).getByText('first and second').waitFor();
  // The same data and the same port, as the open page goes on calling the old address.
  await using again = await startBackend({
    dataDir: backend.dataDir,
    env: { PORT: new URL(backend.url).port },
  });
  await isStored(again, id, content => content === '# Notes\n\nfirst and second');
});

/**
 * Text not yet sent is kept in localStorage under keys with 'unsent'. Once none is left, the page
 * has dealt with all of it.
 */
const noneIsKept = (page: Page) =>
  page.waitForFunction('!Object.keys(localStorage).some(key => key.includes("unsent"))');

test(
  'what two closed windows had not saved is saved by the next page, whatever that shows',
  PATIENT,
  async () => {
    await using workbench = await openWorkbench();
    const { page, backend } = workbench;
    const id = await addDoc(backend, '# Notes\n\nfirst\n\nlast');
    // A page of the same context shares localStorage with the first, so what both leave behind
    // must not overwrite each other.
    const other = await page.context().newPage();
    await other.goto(backend.url);
    for (const each of [page, other]) {
      await openDocs(each);
      await editor(each).getByText('first').waitFor();
    }
    await backend.stop('SIGKILL');
    await writeAtEnd(page, ' of one');
    await editor(other).getByText('first').click();
    await other.keyboard.press('End');
    await other.keyboard.type(' of the other');
    for (const each of [page, other]) await each.goto('about:blank');
    await using again = await startBackend({
      dataDir: backend.dataDir,
      env: { PORT: new URL(backend.url).port },
    });
    // By now there are three versions: one from each window and one from the agent. All of them
    // start from the same text and must be merged.
    await write(again, id, '# Notes\n\nfirst\n\nlast\n\nfrom the agent');
    // Opens the start page and no document, so the saving cannot depend on the editor.
    await page.goto(again.url);
    const all = '# Notes\n\nfirst of the other\n\nlast of one\n\nfrom the agent';
    await isStored(again, id, content => content === all);
    await noneIsKept(page);
  },
);

test('the last word before a reload stays deleted when an agent has taken it out', PATIENT, async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  const id = await addDoc(backend, '# Notes\n\nfirst');
  await openDocs(page);
  await editor(page).getByText('first').waitFor();
  await writeAtEnd(page, ' word');
  // Leaves right behind the last key. The word must be stored all the same.
  await page.goto('about:blank');
  await isStored(backend, id, content => content.endsWith('word'));
  await write(backend, id, '# Notes\n\nfirst');
  await page.goto(backend.url);
  // What is still kept from before the reload has to be dropped, not sent again, because the
  // backend had already stored it before the agent took it out.
  await noneIsKept(page);
  expect(await contentOf(backend, id)).toBe('# Notes\n\nfirst');
});

test(
  'where a key is asked for, the pictures of a document show, and stay where they are in its file',
  PATIENT,
  async () => {
    await using workbench = await openWorkbench({ env: { MORLITH_API_KEY: 'secret' } });
    const { page, backend } = workbench;
    // Set before the reload, so that the page starts with the key.
    await page.evaluate("localStorage.setItem('morlith_api_key', 'secret')");
    await page.reload();
    const text = '# Notes\n\n![1.00](./assets/dot.png)\n\nlast';
    const id = await addDoc(backend, text);
    const body = new FormData();
    body.append('file', new File([Buffer.from(PIXEL, 'base64')], 'dot.png', { type: 'image/png' }));
    await backend.request(`/api/docs/${id}/assets`, { body });
    await openDocs(page);
    await editor(page).getByText('last').waitFor();
    // A picture that could not be loaded has a natural width of 0, so this shows more than that
    // the element exists.
    await waitUntil(
      () => page.evaluate("document.querySelector('.ProseMirror img')?.naturalWidth === 1"),
      15_000,
    );
    await writeAtEnd(page, ' words');
    // However the editor gets at the picture, the stored text must keep the relative path.
    await isStored(backend, id, content => content === `${text} words`);
  },
);
