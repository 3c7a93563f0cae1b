/** One line of a text, and what the rules of reading ask of it. */
export interface Line {
  /** Its place in the text, counted from 0. */
  at: number;
  raw: string;
  /** Without the white space around it; empty for a blank line. */
  text: string;
  isIndented: boolean;
  /** The next line that is not blank. */
  next: Line | null;
}

export function linesOf(text: string): Line[] {
  let next: Line | null = null;
  const lines = text.split(/\r?\n/);
  return lines
    .reverse()
    .map((raw, fromEnd) => {
      const at = lines.length - 1 - fromEnd;
      const line: Line = { at, raw, text: raw.trim(), isIndented: /^\s+\S/.test(raw), next };
      if (line.text) next = line;
      return line;
    })
    .reverse();
}

/** The key and the value of a line like `- **Key**: value`; the colon may be a full-width one, the dash a star. */
export function readKeyLine({ raw }: Line): [key: string, value: string] | null {
  const match = /^[-*]\s+\*\*(.+?)\*\*[:：]([\s\S]*)$/.exec(raw.trimStart());
  return match && [match[1]!.trim(), match[2]!];
}

const TAB = 4;

/** How many columns of white space a line begins with, and where they end; it stops at `most`. */
export function indentOf(raw: string, most = Infinity): { columns: number; end: number } {
  let [columns, end] = [0, 0];
  for (; columns < most && end < raw.length && /\s/.test(raw[end]!); end++) {
    columns += raw[end] === '\t' ? TAB - (columns % TAB) : 1;
  }
  return { columns, end };
}

/** For what stands in one line, such as names: another line would be something else. */
export const inOneLine = (text: unknown): string => String(text ?? '').replace(/[\r\n]+/g, ' ');

/** Earlier versions have kept texts so. */
export const withoutIndents = (text: string): string =>
  text
    .split('\n')
    .map(line => line.trim())
    .join('\n');
