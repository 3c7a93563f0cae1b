import { expect, test } from 'vitest';
import { mergeTexts } from './mergeTexts.ts';

const base = '# Title\n\nfirst\n\n- a\n- b\n\nlast';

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

test('of a block that both changed, mine stays, and so does all else', () => {
  const mine = base.replace('first', 'mine');
  const theirs = base.replace('first', 'theirs').replace('last', 'end');
  expect(mergeTexts({ base, mine, theirs })).toEqual({
    text: mine.replace('last', 'end'),
    isContested: true,
  });
});
