import { InputRule } from '@tiptap/pm/inputrules';

/** Who knows Markdown writes the sign of each item, though the editor has begun the next one by itself. */
export const repeatedListSign = new InputRule(
  /^\s*(?:[-+*]|(\d+)[.)])\s$/,
  ({ selection: { $from }, tr }, [, number], start, end) => {
    if ($from.depth < 3 || !/^list_?item$/i.test($from.node(-1).type.name)) return null;
    const isNextItem = $from.index(-1) === 0 && $from.index(-2) > 0;
    const isNumbered = /^ordered/.test($from.node(-2).type.name);
    return isNextItem && isNumbered === (number !== undefined) ? tr.delete(start, end) : null;
  },
);
