/*
 * Checks how mergeTexts joins two texts that started from the same base. Changes in different
 * places must all arrive without `isContested`, and a block that both rewrote must set it. The
 * expected texts also fix the order, in which mine comes before theirs.
 */
import { expect, test } from 'vitest';
import { mergeTexts } from './mergeTexts.ts';

const base = '# Title\n\nfirst\n\n- a\n- b\n\nlast';

// With `last mine` against an added `theirs`, addTo finds `last` unchanged at the front of their
// pieces and puts the rest behind my version. Where both only add, the base of the conflict is
// empty and mine comes first.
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

// Neither side merely adds to `first`, so addTo gives up both ways and my block is taken, while
// `end` arrives from a region of its own.
test('of a block that both changed, mine stays, and so does all else', () => {
  const mine = base.replace('first', 'mine');
  const theirs = base.replace('first', 'theirs').replace('last', 'end');
  expect(mergeTexts({ base, mine, theirs })).toEqual({
    text: mine.replace('last', 'end'),
    isContested: true,
  });
});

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
      // Until the writer's name occurs, findIndex gives -1, which is raised to 0, so the first
      // words go into the first paragraph.
      const own = Math.max(
        0,
        paragraphs.findIndex(text => text.includes(writer.name)),
      );
      paragraphs[own] += ` ${writer.name}${round}`;
      writer.text = paragraphs.join('\n\n');
    }
    for (const writer of writers) {
      stored = mergeTexts({ base: writer.base, mine: writer.text, theirs: stored }, 'both').text;
      // The writer goes on from the stored text of this moment, so x begins the next round without
      // the latest words of y.
      Object.assign(writer, { base: stored, text: stored });
    }
  }
  expect(stored).toBe('one y1 y2 y3\n\none x1 x2 x3');
});
