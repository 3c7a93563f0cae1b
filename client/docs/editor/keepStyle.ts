import { diff3Merge, diffIndices } from 'node-diff3';
import { linesInCode } from '../../../server/shared/rules/text/codeFence.ts';
import { BLANK_LINE, type EditorNode, type Markdown, type StoredBlock } from './blocks.ts';

/** Blank lines belong to the line behind them: the editor has its own idea of where they stand in a list. */
const LINE_END = /(?<!\n[ \t]*)\n/;

/** An edited block in which nothing but the edit differs from the file, if it then still reads as it should. */
export function keepStyle<Node extends EditorNode>(
  { node, text }: StoredBlock<Node>,
  edited: Node,
  definitions: string,
  { read, write, writePlain, plainLine }: Markdown<Node>,
): string {
  const written = write(edited);
  const [stored, before, now] = [text, ...[write(node), written].map(other => inStyleOf(text, other))].map(
    version => version.split(LINE_END),
  ) as [string[], string[], string[]];
  if (stored.length !== before.length) return writePlain(edited);
  const isCode = node.type.name === 'code_block' ? now.map(() => true) : linesInCode(now);
  const lines: string[] = [];
  let at = 0;
  for (const { buffer1, buffer2, buffer2Content } of diffIndices(before, now)) {
    const [from, count] = buffer1 as [number, number];
    const isInPlace = count === buffer2Content.length;
    lines.push(...stored.slice(at, from));
    buffer2Content.forEach((line, index) => {
      const kept = isInPlace ? mergeWords(stored[from + index]!, before[from + index]!, line) : line;
      lines.push(isCode[buffer2[0]! + index] ? kept : plainLine(kept));
    });
    at = from + count;
  }
  lines.push(...stored.slice(at));
  const kept = lines.join('\n');
  // Without a note behind it, its mark would be read as text.
  const notes = new Set(kept.match(/\[\^[^\]\s]+\](?!:)/g));
  const { blocks } = read([kept + definitions, ...[...notes].map(mark => `${mark}: -`)].join(BLANK_LINE));
  const isSame = blocks.length === 1 + notes.size && trimLines(write(blocks[0]!.node)) === trimLines(written);
  return isSame ? kept : writePlain(edited);
}

/** A blank behind a line isn't read: somebody is about to write another word. */
const trimLines = (text: string): string =>
  text
    .split('\n')
    .map(line => line.trimEnd())
    .join('\n');

/** Writes a block with the marks that it has in the file: those of a list, an underlined heading, indented code. */
function inStyleOf(stored: string, written: string): string {
  const bullet = /^ *([*+])(?= )/.exec(stored)?.[1];
  if (bullet) return written.replace(/^( *)-(?= |$)/gm, `$1${bullet}`);
  const underline = /\n(?:=+|-+)[ \t]*$/.exec(stored)?.[0];
  if (underline && /^##? /.test(written)) return written.replace(/^#+ /, '') + underline;
  const indent = /^(?: {4}|\t)/.exec(stored)?.[0];
  if (!indent || !written.startsWith('```\n')) return written;
  const code = written.split('\n').slice(1, -1);
  return code.map(line => line && indent + line).join('\n');
}

/** Cells are padded to stand below each other: what is changed beside such blanks leaves them as they are. */
function mergeWords(stored: string, before: string, now: string): string {
  const [a, o, b] = [stored, before, now].map(text => text.match(/[\p{L}\p{N}]+|\s+|./gu) ?? []);
  return diff3Merge(a!, o!, b!)
    .flatMap(({ ok, conflict }) => ok ?? (conflict && (oneByOne(conflict) ?? conflict.b)) ?? [])
    .join('');
}

/** When the two have changed neighbours, the changes of both. */
function oneByOne({ a, o, b }: Record<'a' | 'o' | 'b', string[]>): string[] | undefined {
  if (a.length !== o.length || b.length !== o.length) return undefined;
  const pieces = o.map((piece, at) =>
    a[at] === piece ? b[at] : [piece, a[at]].includes(b[at]) ? a[at] : undefined,
  );
  return pieces.includes(undefined) ? undefined : (pieces as string[]);
}
