import {
  emphasisSchema,
  emphasisStarInputRule,
  strongInputRule,
  strongSchema,
} from '@milkdown/kit/preset/commonmark';
import { strikethroughInputRule, strikethroughSchema } from '@milkdown/kit/preset/gfm';
import { markRule } from '@milkdown/kit/prose';
import { $inputRule } from '@milkdown/kit/utils';

/** The editor's own rules take the signs of a sum, such as 2 * 3 * 4, and those of file names for marks. */
export const looseMarkRules = [emphasisStarInputRule, strongInputRule, strikethroughInputRule];

/** What becomes emphasised while one types it: words between signs that stand right at them, as Markdown has it. */
export const markRules = [
  $inputRule(ctx =>
    markRule(/(?<![\w*:/])\*(?![\s*.])([^*]*[^\s*])\*$/, emphasisSchema.type(ctx), {
      getAttr: () => ({ marker: '*' }),
    }),
  ),
  $inputRule(ctx =>
    markRule(/(?<![\w*:/])(\*\*|__)(?![\s*_/.])((?:(?!\1).)*[^\s*_/])\1$/, strongSchema.type(ctx), {
      getAttr: ([text]) => ({ marker: text[0] }),
    }),
  ),
  $inputRule(ctx =>
    markRule(/(?<![\w~:/])~~(?![\s~])((?:(?!~~).)*[^\s~])~~$/, strikethroughSchema.type(ctx)),
  ),
];
