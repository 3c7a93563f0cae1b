import { cellsOf, isTable, withColumnsOf } from '../tables/tableColumns.ts';
import { alignTexts, commonEnds, type Diff } from './alignTexts.ts';
import { fenceBehind } from './codeFence.ts';
import { lineEndOf, plainEnds, withEnds } from './lineEnds.ts';

export interface Versions {
  /** What both started from. */
  base: string;
  mine: string;
  theirs: string;
}

/** What stays where both have changed the same. */
export type Kept = 'both' | 'mine';

export interface Merged {
  text: string;
  /** Whether both have changed the same. */
  isContested: boolean;
}

/** A piece of a text, with what parts it from the one before. */
interface Part {
  before: string;
  text: string;
}

/** What a text is taken apart into: blocks, their lines, the cells of a row, the lines of a cell. */
interface Level {
  partsOf: (text: string) => Part[];
  separator: string;
  /** What has to change for a part to count as changed. */
  keyOf: (text: string) => string;
  /** Whether versions with as many parts have each in the same place. */
  isFixed?: boolean;
}

/** What becomes of a part that both have changed; one of them may have taken it away. */
type Settle = (base: string, mine: string | undefined, theirs: string | undefined) => string[];

/** Lines that can stand one below the other without a blank line between them. */
const IN_LIST = /^\s*(?:[-+*]|\d+[.)])\s|^\s+\S/;
/** What stands before the text of a list's item: its sign or number, and the box of a task. */
const ITEM_START = /^\s*(?:[-+*]|\d+[.)])\s+(?:\[[ xX]\]\s+)?|/;
/** So many signs part two changes in a line that have nothing to do with each other. */
const LEAST_BETWEEN = 3;

const BLOCKS: Level = { partsOf: blocksOf, separator: '\n\n', keyOf: text => text };
const LINES: Level = {
  partsOf: text => partsOf(text.split(/(\r?\n)/)),
  separator: '\n',
  // An item that is added to a numbered list gives all behind it other numbers.
  keyOf: line => line.replace(/^(\s*)\d+(?=[.)]\s)/, '$1'),
};
const CELLS: Level = {
  partsOf: row => partsOf(cellsOf(row)),
  separator: '|',
  keyOf: cell => cell.trim(),
  isFixed: true,
};
const CELL_LINES: Level = {
  partsOf: text => partsOf(text.split(/(<br\s*\/?>)/i)),
  separator: '<br>',
  keyOf: text => text,
};

/**
 * Brings together what two have written at the same time: block by block, within a block line by line, and in a table
 * cell by cell. Where both have changed the same, both versions stay, mine above theirs, or else only mine.
 */
export function mergeTextsBy(diff: Diff, versions: Versions, kept: Kept): Merged {
  const { base, mine, theirs } = versions;
  if (mine === base || mine === theirs) return { text: theirs, isContested: false };
  if (theirs === base) return { text: mine, isContested: false };
  if ((base + mine + theirs).includes('\r\n')) return mergeWithEnds(diff, versions, kept);
  let isContested = false;
  const contest: Settle = (_, mine, theirs) => {
    isContested = true;
    return [mine, kept === 'both' ? theirs : undefined].filter(text => text !== undefined);
  };
  const mergeLevel = (level: Level, settle: Settle) => (versions: Versions) =>
    merge(diff, level, versions, settle);

  const mergeCellLines = mergeLevel(
    CELL_LINES,
    whenAllHave(lines => {
      const line = mergeWords(lines);
      return line === undefined ? contest(lines.base, lines.mine, lines.theirs) : [line];
    }, contest),
  );
  const mergeCells = mergeLevel(
    CELLS,
    whenAllHave(({ base, mine, theirs }) => {
      const words = { base: base.trim(), mine: mine.trim(), theirs: theirs.trim() };
      if (words.mine === words.base) return [theirs];
      return [words.theirs === words.base ? mine : ` ${mergeCellLines(words)} `];
    }, contest),
  );

  const mergeBlocks = mergeLevel(
    BLOCKS,
    whenAllHave(blocks => {
      if (areWrittenAnew(blocks)) return contest(blocks.base, blocks.mine, blocks.theirs);
      const areTables = Object.values(blocks).every(isTable);
      let isParted = false;
      const contestLine: Settle = (base, ...both) => {
        isParted ||= !areTables && !both.every(line => line === undefined || IN_LIST.test(line));
        return contest(base, ...both);
      };
      const mergeLines = mergeLevel(
        LINES,
        whenAllHave(lines => {
          if (areTables) return [mergeCells(lines)];
          const line = mergeLine(lines);
          return line === undefined ? contestLine(lines.base, lines.mine, lines.theirs) : [line];
        }, contestLine),
      );
      const merged = mergeLines(areTables ? withSameColumns(diff, blocks) : blocks);
      return isParted && kept === 'both' ? [blocks.mine, blocks.theirs] : [merged];
    }, contest),
  );
  return { text: mergeBlocks(versions), isContested };
}

/** How lines end is no change of theirs. */
function mergeWithEnds(diff: Diff, { base, mine, theirs }: Versions, kept: Kept): Merged {
  const plain = { base: plainEnds(base), mine: plainEnds(mine), theirs: plainEnds(theirs) };
  const { text, isContested } = mergeTextsBy(diff, plain, kept);
  const was = lineEndOf(base);
  const my = lineEndOf(mine) ?? was;
  return { text: withEnds(text, my === was ? (lineEndOf(theirs) ?? was) : my), isContested };
}

const whenAllHave =
  (settle: (versions: Versions) => string[], otherwise: Settle): Settle =>
  (base, mine, theirs) =>
    mine === undefined || theirs === undefined
      ? otherwise(base, mine, theirs)
      : settle({ base, mine, theirs });

/** A column that one of them has added is there in all versions, so that words stay in theirs. */
function withSameColumns(diff: Diff, { base, mine, theirs }: Versions): Versions {
  const [was, my, their] = [base, mine, theirs].map(table => cellsOf(table.split('\n')[0]!).length);
  const changed = my === was ? theirs : mine;
  if ((my === was) === (their === was)) return { base, mine, theirs };
  const widen = (table: string) => (table === changed ? table : withColumnsOf(diff, changed, table));
  const wide = { base: widen(base), mine: widen(mine), theirs: widen(theirs) };
  return wide.base === undefined ? { base, mine, theirs } : (wide as Versions);
}

/** Their lines would make no sense among each other. */
function areWrittenAnew({ base, mine, theirs }: Versions): boolean {
  const before = base.split('\n');
  const isNew = (block: string) =>
    block.includes('\n') && !block.split('\n').some(line => before.includes(line));
  return !IN_LIST.test(base) && !isTable(base) && isNew(mine) && isNew(theirs);
}

/** One has ticked an item, or given it another number, and the other has changed its words; or both, but other words. */
function mergeLine({ base, mine, theirs }: Versions): string | undefined {
  const [was, my, their] = [base, mine, theirs].map(line => {
    const [start] = ITEM_START.exec(line)!;
    return { start, words: line.slice(start.length) };
  }) as [ItemLine, ItemLine, ItemLine];
  const words = mergeWords({ base: was.words, mine: my.words, theirs: their.words });
  return words === undefined ? undefined : changed(was.start, my.start, their.start) + words;
}

type ItemLine = Record<'start' | 'words', string>;

/** Where one has changed the start of a line and the other its end: something stands between, or one only took words away. */
function mergeWords({ base, mine, theirs }: Versions): string | undefined {
  if ([base, theirs].includes(mine)) return theirs;
  if (theirs === base) return mine;
  const [my, their] = [changedPart(base, mine), changedPart(base, theirs)];
  const isFirst = my.from < their.from || (my.from === their.from && my.to < their.to);
  const [first, second] = isFirst ? [mine, theirs] : [theirs, mine];
  const [end, start] = isFirst ? [my.to, their.from] : [their.to, my.from];
  const isParted = base.slice(end, start).trim().length >= LEAST_BETWEEN;
  const isShortened = end <= start && (my.added === '' || their.added === '');
  if (!isParted && !isShortened) return undefined;
  return first.slice(0, first.length - base.length + start) + second.slice(start);
}

function changedPart(base: string, text: string): { from: number; to: number; added: string } {
  const { start, end } = commonEnds(base, text);
  return { from: start, to: base.length - end, added: text.slice(start, text.length - end) };
}

const changed = (base: string, mine: string, theirs: string): string => (mine === base ? theirs : mine);

function merge(diff: Diff, level: Level, versions: Versions, settle: Settle): string {
  const { partsOf, separator, keyOf } = level;
  const base = partsOf(versions.base);
  const mine = follow(diff, level, base, partsOf(versions.mine));
  const theirs = follow(diff, level, base, partsOf(versions.theirs));
  const merged: Part[] = [];
  for (const [at, { before, text }] of base.entries()) {
    merged.push(...addBoth(mine.added[at]!, theirs.added[at]!));
    const [my, their] = [mine.kept[at], theirs.kept[at]];
    const hasGone = (one?: Part, other?: Part) => !one && (!other || keyOf(other.text) === keyOf(text));
    if (hasGone(my, their) || hasGone(their, my)) continue;
    const texts =
      my?.text === text || my?.text === their?.text
        ? [their!.text]
        : their?.text === text
          ? [my!.text]
          : settle(text, my?.text, their?.text);
    const parted = changed(before, my?.before ?? before, their?.before ?? before);
    merged.push(...texts.map((text, index) => ({ before: index === 0 ? parted : separator, text })));
  }
  merged.push(...addBoth(mine.added.at(-1)!, theirs.added.at(-1)!));
  const start = changed(base[0]!.before, mine.start, theirs.start);
  return merged
    .map(({ before, text }, at) => (at === 0 ? start : before || (text && separator)) + text)
    .join('');
}

interface Followed {
  start: string;
  /** What has become of each part of the base. */
  kept: (Part | undefined)[];
  /** What was added in front of each, and behind the last. */
  added: Part[][];
}

function follow(diff: Diff, { keyOf, isFixed }: Level, base: Part[], parts: Part[]): Followed {
  const keysOf = (parts: Part[]) => parts.map(({ text }) => keyOf(text));
  const isSameGrid = isFixed && base.length === parts.length;
  const places = isSameGrid ? base.map((_, at) => at) : alignTexts(diff, keysOf(base), keysOf(parts));
  let passed = 0;
  const added = [...places, parts.length].map(place => {
    if (place === undefined) return [];
    const between = parts.slice(passed, place);
    passed = place + 1;
    return between;
  });
  return { start: parts[0]!.before, kept: places.map(place => parts[place ?? -1]), added };
}

const textsOf = (parts: Part[]): string[] => parts.map(({ text }) => text);

/** What both have added in one place, once if it's the same. */
function addBoth(mine: Part[], theirs: Part[]): Part[] {
  const { start, end } = commonEnds(textsOf(mine), textsOf(theirs));
  return [...mine.slice(0, mine.length - end), ...theirs.slice(start)];
}

/** Every second piece is what parts two of them. */
const partsOf = (pieces: string[]): Part[] =>
  pieces.flatMap((text, at) => (at % 2 === 0 ? { before: pieces[at - 1] ?? '', text } : []));

/** The last one is empty and holds what ends the text. Blank lines in a piece of code part nothing. */
function blocksOf(text: string): Part[] {
  const blocks: Part[] = [];
  let fence: string | null = null;
  let before = '';
  for (const [at, piece] of text.split(/((?:\r?\n[ \t]*){2,}|\r?\n$)/).entries()) {
    if (fence) blocks.at(-1)!.text += piece;
    else if (at % 2 === 1) before = piece;
    else if (piece) {
      blocks.push({ before, text: piece });
      before = '';
    }
    fence = fenceBehind(piece, fence);
  }
  return [...blocks, { before, text: '' }];
}
