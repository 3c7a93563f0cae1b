/*
 * Checks the merging of two edited versions of a Markdown text against the base they share. Tables
 * of cases fix the expected text and whether the result counts as contested, first for separate
 * blocks, then for items, words and cells inside one block. Another test lets two writers save in
 * turns, each going on from the last merged text. A generator then builds random documents in
 * which each word has one owner, so that no edits collide and the order of the words can be
 * compared.
 */
import { expect, test } from 'vitest';
import { mergeTexts } from './mergeTexts.ts';

const base = '# Title\n\nfirst\n\n- a\n- b\n\nlast';

// Where both add at the same place, mine comes first; an addition that is the same in both appears
// once.
test.each([
  ['nobody', base, base, base],
  ['only they', base, 'theirs', 'theirs'],
  [
    'different blocks',
    base.replace('first', 'mine'),
    base.replace('last', 'theirs'),
    '# Title\n\nmine\n\n- a\n- b\n\ntheirs',
  ],
  [
    'neighbours',
    base.replace('first', 'mine'),
    base.replace('- b', '- c'),
    '# Title\n\nmine\n\n- a\n- c\n\nlast',
  ],
  ['the last block and more after it', `${base} mine`, `${base}\n\ntheirs`, `${base} mine\n\ntheirs`],
  ['more after the last block, and it', `${base}\n\nmine`, `${base} theirs`, `${base} theirs\n\nmine`],
  ['more at the end', `${base}\n\nmine`, `${base}\n\ntheirs`, `${base}\n\nmine\n\ntheirs`],
  ['more at the start', `mine\n\n${base}`, `theirs\n\n${base}`, `mine\n\ntheirs\n\n${base}`],
  ['the same', `${base}\n\nboth`, `${base}\n\nboth`, `${base}\n\nboth`],
])('%s changed: both texts are there', (_, mine, theirs, text) => {
  expect(mergeTexts({ base, mine, theirs })).toEqual({ text, isContested: false });
});

// Keeping mine doesn't hide the conflict: the result is still contested, and their change of the
// last block comes in all the same.
test('of a block that both changed, mine stays, and so does all else', () => {
  const mine = base.replace('first', 'mine');
  const theirs = base.replace('first', 'theirs').replace('last', 'end');
  expect(mergeTexts({ base, mine, theirs })).toEqual({
    text: mine.replace('last', 'end'),
    isContested: true,
  });
});

// Each snippet replaces `before` in the base. Versions are joined as their kind demands: items by
// one line break, paragraphs by a blank line. The blank line inside the fence must not split the
// code into two blocks.
test.each([
  ['a paragraph', 'first', 'first mine', 'first theirs', 'first mine\n\nfirst theirs'],
  ['an item of a list', '- b', '- b mine', '- b theirs', '- b mine\n- b theirs'],
  ['code', 'last', '```\na\n\nb\n```', '```\na\n\nc\n```', '```\na\n\nb\n```\n\n```\na\n\nc\n```'],
])('of %s that both changed, both versions can stay, one below the other', (_, before, ...versions) => {
  const [mine, theirs, text] = versions.map(version => base.replace(before, version)) as [
    string,
    string,
    string,
  ];
  expect(mergeTexts({ base, mine, theirs }, 'both')).toEqual({ text, isContested: true });
});

test('two who go on writing in one paragraph make one paragraph more', () => {
  let stored = 'one';
  const writers = ['x', 'y'].map(name => ({ name, base: stored, text: stored }));
  for (const round of [1, 2, 3]) {
    for (const writer of writers) {
      const paragraphs = writer.text.split('\n\n');
      // In the first round the text is just "one", so `findIndex` gives -1 and the writer takes
      // paragraph 0. Later each finds the paragraph with their own name.
      const own = Math.max(
        0,
        paragraphs.findIndex(text => text.includes(writer.name)),
      );
      paragraphs[own] += ` ${writer.name}${round}`;
      writer.text = paragraphs.join('\n\n');
    }
    // Both have typed before either saves. In round 1, x stores "one x1"; y still has the base
    // "one", so the merge gives "one y1", a blank line and "one x1". From then on each has a
    // paragraph, and nothing collides.
    for (const writer of writers) {
      stored = mergeTexts({ base: writer.base, mine: writer.text, theirs: stored }, 'both').text;
      Object.assign(writer, { base: stored, text: stored });
    }
  }
  expect(stored).toBe('one y1 y2 y3\n\none x1 x2 x3');
});

// Both edit the same block here, but different items, words or cells. In the numbered list, my new
// first item moves their changed "b" from 2 to 3; in the table, their new column leaves my word
// under "a".
test.each([
  [
    '- [ ] a\n- [ ] b',
    '- [ ] a mine\n- [ ] new\n- [ ] b',
    '- [ ] a\n- [x] b',
    '- [ ] a mine\n- [ ] new\n- [x] b',
  ],
  ['- [ ] a\n- [ ] b', '- [ ] a\n- [ ] b mine', '- [ ] a\n- [x] b', '- [ ] a\n- [x] b mine'],
  ['1. a\n2. b', '1. new\n2. a\n3. b', '1. a\n2. b theirs', '1. new\n2. a\n3. b theirs'],
  ['Tea, in bags', 'Tea, in bags or loose', 'Tea,', 'Tea, or loose'],
  ['Some words of old', 'Some words of old, and more', 'Few words of old', 'Few words of old, and more'],
  [
    '| a | b |\n| - | - |\n| | |\n| | |',
    '| a | b |\n| - | - |\n| | |\n| mine | |',
    '| a | new | b |\n| - | - | - |\n| | 1 | |\n| | 2 | theirs |',
    '| a | new | b |\n| - | - | - |\n| | 1 | |\n| mine | 2 | theirs |',
  ],
])('changes beside each other are no conflict: %j and %j', (base, mine, theirs, text) => {
  expect(mergeTexts({ base, mine, theirs }, 'both')).toEqual({ text, isContested: false });
});

// A table row has to stay on one line, so the two versions are joined by `<br>`.
test('in a cell that both changed, both versions can stay', () => {
  const table = (price: string) => `| a |\n| - |\n| ${price} |`;
  expect(mergeTexts({ base: table(''), mine: table('5'), theirs: table('6') }, 'both')).toEqual({
    text: table('5<br>6'),
    isContested: true,
  });
});

test('a row that one of them changes stays, once, when the other deletes it', () => {
  const table = (...rows: string[]) => ['| a |', '| - |', ...rows.map(row => `| ${row} |`)].join('\n');
  expect(
    mergeTexts({ base: table('x', 'y'), mine: table('x', 'y mine'), theirs: table('x') }, 'both'),
  ).toEqual({
    text: table('x', 'y mine'),
    isContested: true,
  });
});

/** Paragraphs, lists and tables, as rows of cells. */
type Blocks = { kind: 'text' | 'list' | 'numbers' | 'table'; rows: string[][] }[];

const written = (blocks: Blocks): string =>
  blocks
    .map(({ kind, rows }) => {
      // A text block has a single row, and numbers start at 1 in each list.
      const signs = { text: () => '', list: () => '- ', numbers: (at: number) => `${at + 1}. ` };
      if (kind !== 'table') return rows.map(([text], at) => signs[kind](at) + text).join('\n');
      return ['| a | b |', '| - | - |', ...rows.map(cells => `| ${cells.join(' | ')} |`)].join('\n');
    })
    .join('\n\n');

test('whatever two write in different places is all there, once, and in its place', () => {
  // The fixed seed makes each run produce the same documents, so a failure can be repeated. The
  // product stays below 2^53 and is therefore exact.
  let seed = 1;
  const random = (below: number) => {
    seed = (seed * 16807) % 2147483647;
    return seed % below;
  };
  // The counter is never reset, so no word is made twice, and a word that turns up twice in a
  // result was doubled by the merge.
  let count = 0;
  const newText = () => `w${++count}`;
  const wordsOf = (text: string): string[] => text.match(/w\d+/g) ?? [];
  const newBlock = (): Blocks[number] => {
    const kind = (['text', 'list', 'numbers', 'table'] as const)[random(4)]!;
    const row = () => (kind === 'table' ? [newText(), random(2) ? newText() : ''] : [newText()]);
    return { kind, rows: Array.from({ length: kind === 'text' ? 1 : 1 + random(4) }, row) };
  };

  for (let round = 0; round < 500; round++) {
    const base = Array.from({ length: 1 + random(4) }, newBlock);
    // Each word of the base belongs to writer 0 or 1, who alone may change or remove it.
    const owners = new Map(base.flatMap(({ rows }) => rows.flat()).map(text => [text, random(2)]));
    /** Changes and removes what is theirs alone, and adds whatever they like. */
    const editAs = (writer: number): Blocks =>
      base.flatMap(({ kind, rows }) => {
        // An edit keeps the old word and appends a new one, as in "w3 w9"; empty cells stay empty.
        const edit = (text: string) =>
          text && owners.get(text) === writer && random(2) ? `${text} ${newText()}` : text;
        const edited = rows.flatMap((cells, at) => {
          const isOwn = cells.every(text => text && owners.get(text) === writer);
          // The first row stays, so no block ends up empty. A row with an empty cell or a word of
          // the other writer stays, too.
          const kept = at > 0 && isOwn && random(4) === 0 ? [] : [cells.map(edit)];
          const isAdded = kind !== 'text' && random(4) === 0;
          return isAdded ? [...kept, cells.map(() => newText())] : kept;
        });
        return [...(random(5) ? [] : [newBlock()]), { kind, rows: edited }];
      });
    const [before, mine, theirs] = [base, editAs(0), editAs(1)].map(written) as [string, string, string];
    const { text, isContested } = mergeTexts({ base: before, mine, theirs }, 'both');

    const merged = wordsOf(text);
    const context = [before, mine, theirs, text].join('\n=====\n');
    expect(isContested, context).toBe(false);
    for (const [own, other] of [
      [mine, theirs],
      [theirs, mine],
    ].map(versions => versions.map(wordsOf))) {
      // Words of the base that the other writer has removed may be missing from the result. All
      // other words of this version must be there in the same order, and `toEqual` also fails on a
      // repeated one. Running it both ways covers the removals of both.
      const gone = wordsOf(before).filter(word => !other!.includes(word));
      expect(
        merged.filter(word => own!.includes(word)),
        context,
      ).toEqual(own!.filter(word => !gone.includes(word)));
    }
  }
});

// In the first case mine has turned all line ends into \n, and the result follows. In the second,
// the single \n in theirs doesn't prevail: all lines end in \r\n.
test.each([
  ['one has changed', ['a\r\nb\r\nc', 'a\nb\nc!', 'A\r\nb\r\nc'], 'A\nb\nc!'],
  [
    'nobody has changed',
    ['a\r\nb\r\nc\r\nd', 'a\r\nb\r\nc\r\nd\r\n\r\ne', 'A\nb\r\nc\r\nd'],
    'A\r\nb\r\nc\r\nd\r\n\r\ne',
  ],
])('lines end as %s them, and all alike', (_, [base, mine, theirs], text) => {
  expect(mergeTexts({ base: base!, mine: mine!, theirs: theirs! }, 'both')).toEqual({
    text,
    isContested: false,
  });
});
