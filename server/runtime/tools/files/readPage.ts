import { readFileSync } from 'node:fs';
import { UPLOADS_DIR } from '../../../config.ts';
import { decodeText } from '../../../shared/encoding.ts';
import { fileKind } from '../../../shared/rules/files/fileKind.ts';
import { leadsInto } from '../../../storage/places.ts';
import { isToolResult } from '../../../storage/toolResults.ts';
import type { CallContext } from '../../session/types.ts';
import { ToolRefusal } from '../definition.ts';
import { takeLines } from '../takeLines.ts';
import { isText, refuseOtherThanText } from './notText.ts';
import { checkFile, checkReadable } from './regularFile.ts';
import type { AgentFiles } from './types.ts';

const DEFAULT_LINES = 2000;
const MAX_LINES = 5000;
const MAX_PART_CHARS = 2000;
/** A page of a small window holds a few parts of a long line. */
const WINDOW_TOKENS_PER_PART_CHAR = 32;

/** The lines of a file from `offset` on, as many as a page takes, below a line that tells where they are. */
export async function readPage(
  path: string,
  offset: unknown,
  limit: unknown,
  files: AgentFiles,
  { contextLimit, resultTokens }: Pick<CallContext, 'contextLimit' | 'resultTokens'>,
): Promise<string> {
  // Whoever is pointed to such a file has to come to its end, however long that and its lines are.
  const isResult = isToolResult(path);
  const text = await readText(path, files, isResult);
  // Nobody edits these by their lines, and a line may hold all of an uploaded file, or a paragraph of a contract.
  const parts =
    isResult || isDocument(path) || leadsInto(path, UPLOADS_DIR)
      ? partLongLines(text, Math.min(MAX_PART_CHARS, Math.ceil(contextLimit / WINDOW_TOKENS_PER_PART_CHAR)))
      : null;
  const lines = parts ?? text.split('\n');
  const total = lines.length;
  const start = Math.max(1, wholeNumber(offset) || 1);
  if (start > total) throw new ToolRefusal(`offset ${start} beyond file length (${total} lines)`);
  const budget = Math.min(MAX_LINES, Math.max(1, wholeNumber(limit) || DEFAULT_LINES));

  const { lines: page, end, cap } = takeLines(lines, start, budget, resultTokens);
  const notes = [
    `lines ${start}-${end} of ${total}`,
    parts && 'long lines are parted',
    cap && `page capped at ${cap}`,
    end < total ? `continue with offset=${end + 1}` : 'end of file',
  ];
  return [`[${notes.filter(Boolean).join('; ')}]`, ...page].join('\n');
}

/** The lines with the long ones in pieces, or null when there is none. */
function partLongLines(text: string, length: number): string[] | null {
  const lines = text.split('\n');
  if (lines.every(line => line.length <= length)) return null;
  const piece = new RegExp(`.{1,${length}}`, 'gsu');
  return lines.flatMap(line => line.match(piece) ?? ['']);
}

/** Of office files and PDF, what they say, and not the bytes in which they say it. */
async function readText(path: string, files: AgentFiles, isResult: boolean): Promise<string> {
  checkFile(path);
  if (isResult) return decodeText(readFileSync(path));
  if (!isDocument(path)) {
    refuseOtherThanText(path);
    checkReadable(path);
    const text = decodeText(readFileSync(path));
    if (!isText(text)) throw new ToolRefusal(`${path} holds the data of a program, not text.`);
    return text;
  }
  const text = await files.readDocument(path);
  if (fileKind(path) === 'pdf' && !text) {
    throw new ToolRefusal(
      'this PDF is a scan: it holds pictures of pages and no text. A library (data graph) reads it: copy it there with add_to_library, then search for what you need.',
    );
  }
  return text;
}

const isDocument = (path: string): boolean =>
  ['docx', 'spreadsheet', 'presentation', 'pdf'].includes(fileKind(path));

const wholeNumber = (value: unknown): number => Math.floor(Number(value));
