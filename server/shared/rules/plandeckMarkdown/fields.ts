import { indentOf, type Line, readKeyLine } from './lines.ts';

/** By how much the lines of a value are indented against its field. */
const INDENT = 2;

/** What stands behind a key whose value begins in the next line, as white space at its beginning would get lost. */
const BELOW = ' ';

export type Fields = ReturnType<typeof createFields>;

/**
 * Follows fields like `- **Key**: value` from line to line. What is indented against the field above it is the text of
 * that field, whatever it begins with. Only below a key that `hasText` refuses other fields may stand.
 */
export function createFields(hasText: (key: string) => boolean = () => true) {
  /** The field above, with the columns from which on lines belong to it, and at which its own words begin. */
  let above: { least: number; begin: number; hasText: boolean } | null = null;
  let store: ((value: string) => void) | null = null;
  let value = '';
  /** The white space that belongs to the value as soon as more of it follows. */
  let gap = '';
  let mayBeginBelow = false;

  /** What a line says as a part of the field above it; null for one that isn't. */
  function textBelow(line: Line): string | null {
    if (!above) return null;
    const { columns, end } = indentOf(line.raw, above.begin);
    return columns < above.least ? null : line.raw.slice(end);
  }

  /** Whether the line stands below a field, so that it begins nothing of the card itself. */
  const holds = (line: Line): boolean => textBelow(line) !== null;

  /** Whether it is text, and so no other field either. */
  const isText = (line: Line): boolean => holds(line) && above!.hasText;

  /** The key and the value of a line that begins a field. */
  function read(line: Line): [key: string, value: string] | null {
    if (isText(line)) return null;
    const entry = readKeyLine(line);
    if (entry && (!holds(line) || hasText(entry[0]))) {
      const least = indentOf(line.raw).columns + INDENT;
      // Other programs put more than one blank behind the dash.
      const begin = indentOf(line.raw.replace(/[-*]/, ' ')).columns;
      above = { least, begin, hasText: hasText(entry[0]) };
    } else if (!holds(line) && (!line.isIndented || line.text.startsWith('#'))) {
      above = null;
    }
    return entry;
  }

  function add(text: string): void {
    const said = text.trimEnd();
    value += gap + said;
    gap = text.slice(said.length);
    mayBeginBelow = false;
    store!(value);
  }

  /** Indented lines below are told to `keep` with all of the value, and so are the blank ones between them. */
  function begin(text: string, keep: (value: string) => void): void {
    store = keep;
    [value, gap] = ['', ''];
    add(text.trimStart());
    mayBeginBelow = text === BELOW;
  }

  /** Answers whether there was a value to go on with. */
  function goOn(line: Line): boolean {
    if (!store) return false;
    const text = textBelow(line) ?? line.text;
    if (!(mayBeginBelow && /^\s/.test(text))) gap += '\n';
    add(text);
    return true;
  }

  function skipBlankLine(line: Line): void {
    gap += `\n${textBelow(line) ?? ''}`;
    mayBeginBelow = false;
  }

  function end(): void {
    above = null;
    store = null;
  }

  return { holds, isText, read, begin, goOn, skipBlankLine, end };
}
