/*
 * Checks a three-way merge of a card's Markdown: the user changes the first step, others change
 * the third, and both edits have to survive while the fenced code between them stays whole.
 */
import { expect, test } from 'vitest';
import { parsePlandeckMd, toPlandeckMd } from '../../../server/shared/rules/plandeckMarkdown/index.ts';
import { mergeMarkdown } from './mergeMarkdown.ts';

test('what others change in another step stays when the user takes code out of one', () => {
  const cardWith = (...actions: string[]) => {
    // A dash is how an empty field comes back from Markdown, so these steps carry nothing but a
    // name and an action.
    const rest = { description: '', tool: '-', input: '-', output: '-', checkpoint: '-' };
    const workflow = actions.map((action, at) => ({ index: at + 1, name: `Step ${at}`, action, ...rest }));
    return toPlandeckMd({ name: 'Card', workflow });
  };
  // The blank line inside the fence matters: code has to be kept as one piece, not cut there like
  // paragraphs.
  const code = '```js\nconst a = 1;\n\nlet b;\n```';
  // The arguments are the common base, the user's text and the stored text, in that order.
  const merged = mergeMarkdown(
    cardWith(code, code, 'Write'),
    cardWith('Ask', code, 'Write'),
    cardWith(code, code, 'Send'),
  );
  expect(parsePlandeckMd(merged).workflow.map(({ action }) => action)).toEqual(['Ask', code, 'Send']);
});
