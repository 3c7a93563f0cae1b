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
export function readKeyLine({ text }: Line): [key: string, value: string] | null {
  const match = /^[-*]\s+\*\*(.+?)\*\*[:：]([\s\S]*)$/.exec(text);
  return match && [match[1]!.trim(), match[2]!.trim()];
}

/** Whether a line can go on with the value above it. */
export const isContinuation = (line: Line): boolean => line.isIndented && !readKeyLine(line);

/**
 * The value that the last key line has begun: indented lines below it belong to it, and so do the blank lines
 * between them.
 */
export function createValue() {
  let store: ((value: string) => void) | null = null;
  let value = '';
  let blankLines = 0;
  return {
    /** Indented lines below are told to `keep` with all of the value. */
    begin(text: string, keep: (value: string) => void): void {
      store = keep;
      value = text;
      blankLines = 0;
      store(value);
    },
    /** Answers whether there was a value to go on with. */
    goOn({ text }: Line): boolean {
      if (!store) return false;
      value += '\n'.repeat(1 + blankLines) + text;
      blankLines = 0;
      store(value);
      return true;
    },
    skipBlankLine(): void {
      blankLines++;
    },
    end(): void {
      store = null;
    },
  };
}
