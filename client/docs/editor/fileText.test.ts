// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { createCrepe } from './crepe.ts';
import { joinBlocks, storeBlocks } from './fileText.ts';

/**
 * jsdom has no ResizeObserver. This one can be created and called, but never reports a size.
 */
class NoObserver {
  observe(): void {}
  unobserve(): void {}
  disconnect(): void {}
}
// Has to be in place before the editor is created below; an observer that the environment already
// has is kept.
globalThis.ResizeObserver ??= NoObserver;

/**
 * Shared by all tests. Each `read` replaces the definitions that `writePlain` reckons with, so the
 * order of reads counts.
 */
const { markdown, view } = await createCrepe(document.createElement('div'), {
  onEdit: () => {},
  upload: async () => '',
  pictures: '',
});

/** What is stored when an editor that shows one text is changed until it shows another. */
function edit(from: string, to: string): string {
  // The new text is read first and the old one last, so the definitions in force while storing are
  // those of the old text.
  const nodes = markdown.read(to).blocks.map(({ node }) => node);
  return joinBlocks(storeBlocks(nodes, markdown.read(from), markdown));
}

/**
 * Mixes marks that have to survive an edit: an underlined heading, lists with `*`, `+` and `1)`,
 * padded cells, indented code. The `\\*` is a backslash and an asterisk in the file, and content
 * there, as it stands in code.
 */
const file = `Title
=====
see [[library:lib-1]] and [this][1], __bold__ and *italic*
second line

* one
* two
    * deeper


+ other

  more

+ last
+ of all

| a | b |
|--|:-:|
| 1 | 2 |
| long text | 4 |
| padded    | 5 |
***
  * indented
  * with a note[^n]

- [ ] open
- [x] done

1) first
1) second

[1]: https://example.com

[^n]: The note

<div>html</div>

    npm install \\* --all

\`\`\`
[[code]]

* x
\`\`\`
end
2. of this

and
2. of that
`;

// Every block finds itself as its origin, so its text and the gap before it are taken over. An
// empty text has no blocks, only an empty end.
test('a text that nobody has edited is stored as it was', () => {
  expect(edit(file, file)).toBe(file);
  expect(edit('', '')).toBe('');
});

test.each([
  ['second line', 'second **line**'],
  ['* two', '* three'],
  ['* two\n', '* two\n* three\n'],
  ['| 1 | 2 |', '| 1 | 2, and more |'],
  ['Title\n=====\n', ''],
  ['Title\n', 'Name\n'],
  ['    npm install', '    npm ci'],
  ['padded ', 'filled '],
  ['*italic*', '*slanted*'],
  ['1) second', '1) last'],
  ['+ last', '+ next'],
  ['[ ] open', '[x] open'],
  ['[x] done', '[x] done\n- [ ] again'],
  ['indented', 'moved in'],
  ['a note[^n]', 'one note[^n]'],
  ['The note', 'A note'],
  ['\nend', '\n\nmiddle\n\nend'],
  ['<div>html</div>\n\n', ''],
  ['* x', '* y'],
  ['| 1 | 2 |', '| | 2 |'],
  ['* two', '* two\n*'],
])('of an edited block, only the edited lines change: %j to %j', (before, after) => {
  // Only the first match is replaced, so a pair has to name a place that comes first in the
  // sample.
  const edited = file.replace(before, after);
  expect(edit(file, edited)).toBe(edited);
});

test('a list keeps its marks while somebody is about to write another word in it', () => {
  const list = '* one\n* two\n  * __three__';
  const stored = markdown.read(list);
  // Reading Markdown drops a blank at the end of a line, so it is put into the node by way of its
  // JSON.
  const json = JSON.stringify(stored.blocks[0]!.node).replace('"two"', '"two "');
  const node = view.state.schema.nodeFromJSON(JSON.parse(json));
  // The comparison in `keepStyle` ignores blanks at line ends. Otherwise the whole list would be
  // written anew and lose its `*` and `__`.
  expect(joinBlocks(storeBlocks([node], stored, markdown))).toBe(list.replace('two', 'two '));
});

test('what the editor writes is read again as it was meant', () => {
  const list = (text: string) => markdown.read(text).blocks[0]!.node;
  const empty = markdown.read('<br />').blocks[0]!.node;
  const stored = storeBlocks(
    [list('- a'), list('- b'), empty, list('**重点。**后面'), empty],
    markdown.read(''),
    markdown,
  );
  // Five nodes give four blocks: the empty paragraph at the end is cut off, the one in between is
  // written as a tag. The second list gets `*`, or both would be read as one.
  expect(joinBlocks(stored)).toBe('- a\n\n* b\n\n<br />\n\n**重点。**后面');
  expect(markdown.read(joinBlocks(stored)).blocks.map(({ node }) => node.type.name)).toEqual([
    'bullet_list',
    'bullet_list',
    'paragraph',
    'paragraph',
  ]);
});

test('tasks without words are tasks again when they are read', () => {
  // Goes through writing and reading once more, as only that shows whether the written form holds.
  // The bracket of the last item is escaped, so it has to stay text, with null for `checked`.
  const written = markdown.write(markdown.read('- [ ] a\n- [ ]\n- [x]  \n- \\[x]').blocks[0]!.node);
  const [list] = markdown.read(written).blocks;
  expect(list!.node.children.map(({ attrs, textContent }) => [attrs.checked, textContent])).toEqual([
    [false, 'a'],
    [false, ''],
    [true, ''],
    [null, '[x]'],
  ]);
});

test.each([
  '2 * 3 * 4, *.ts and *.js, 5 ** 2 ** 3',
  'https://example.com/a_b?c=1&d=2, me@example.com and www.example.com',
  'C:\\temp, a_b, list[0], [[library:lib-1]], ~5 to ~6, $5 and $6',
])('what is typed is written without escapes: %s', text => {
  const { schema } = view.state;
  // An escape is left out only if the text reads the same without it; an equal result means that
  // none was needed.
  expect(markdown.writePlain(schema.nodes.paragraph!.create(null, schema.text(text)))).toBe(text);
});

test.each(['1. no list', '# no heading', 'no *emphasis*', '<b>no tag</b>'])(
  'what would mean something else is still escaped: %s',
  text => {
    const { schema } = view.state;
    const written = markdown.writePlain(schema.nodes.paragraph!.create(null, schema.text(text)));
    // What is written isn't prescribed, only what it reads as: without its escape, '1. no list'
    // would come back as a list.
    expect(markdown.read(written).blocks.map(({ node }) => [node.type.name, node.textContent])).toEqual([
      ['paragraph', text],
    ]);
  },
);

test.each(['take ~5 kg~ of it ', '1. no list, but [x] ', 'at https://example.com'])(
  'what stands before a bold word reads the same after a reload: %s',
  text => {
    const { schema } = view.state;
    const parts = [schema.text(text), schema.text('now', [schema.marks.strong!.create()])];
    const written = markdown.writePlain(schema.nodes.paragraph!.create(null, parts));
    // If nothing is read back, the comparison below fails with undefined instead of an exception
    // here.
    const node = markdown.read(written).blocks[0]?.node;
    expect([node?.type.name, node?.textContent]).toEqual(['paragraph', `${text}now`]);
  },
);

// Asterisks between a sign and a letter or digit don't close a bold text, so the sign moves out:
// 'Total:' before '5 EUR' becomes `**Total**:5 EUR`. With a blank behind it, it can stay. A lone
// '%' leaves nothing to be bold.
test.each([
  ['', 'Total:', '5 EUR', '**Total**:5 EUR'],
  ['half', '(ly)', ' done', 'half(**ly)** done'],
  ['by 5', '%', 'at most', 'by 5%at most'],
  ['', 'Total:', ' 5 EUR', '**Total:** 5 EUR'],
])('no asterisks show where a bold text has signs at its edge: %s%s%s', (before, bold, after, expected) => {
  const { schema } = view.state;
  // ProseMirror doesn't allow empty text nodes, so no words give no node.
  const text = (words: string) => (words ? [schema.text(words)] : []);
  const parts = [...text(before), schema.text(bold, [schema.marks.strong!.create()]), ...text(after)];
  const written = markdown.writePlain(schema.nodes.paragraph!.create(null, parts));
  expect([written, markdown.read(written).blocks[0]!.node.textContent]).toEqual([
    expected,
    before + bold + after,
  ]);
});
