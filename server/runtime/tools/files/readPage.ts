import { readFileSync } from 'node:fs';
import { fileKind } from '../../../shared/rules/fileKind.ts';
import { ToolRefusal } from '../definition.ts';
import { takeLines } from '../takeLines.ts';
import { checkFile, checkReadable } from './regularFile.ts';
import type { AgentFiles } from './types.ts';

const DEFAULT_LINES = 2000;
const MAX_LINES = 5000;

/** The lines of a file from `offset` on, as many as a page takes, below a line that tells where they are. */
export async function readPage(
  path: string,
  offset: unknown,
  limit: unknown,
  files: AgentFiles,
): Promise<string> {
  const lines = (await readText(path, files)).split('\n');
  const total = lines.length;
  const start = Math.max(1, wholeNumber(offset) || 1);
  if (start > total) throw new ToolRefusal(`offset ${start} beyond file length (${total} lines)`);
  const budget = Math.min(MAX_LINES, Math.max(1, wholeNumber(limit) || DEFAULT_LINES));

  const { lines: page, end, isCapped } = takeLines(lines, start, budget);
  const next = end < total ? `continue with offset=${end + 1}` : 'end of file';
  const header = `[lines ${start}-${end} of ${total}${isCapped ? '; page capped at 64KB' : ''}; ${next}]`;
  return [header, ...page].join('\n');
}

/** Of office files and PDF, what they say, and not the bytes in which they say it. */
async function readText(path: string, files: AgentFiles): Promise<string> {
  const kind = fileKind(path);
  if (!['docx', 'spreadsheet', 'presentation', 'pdf'].includes(kind)) {
    checkReadable(path);
    return readFileSync(path, 'utf8');
  }
  checkFile(path);
  const text = await files.readDocument(path);
  if (kind === 'pdf' && !text) {
    throw new ToolRefusal(
      'this PDF is a scan: it holds pictures of pages and no text. A library (data graph) reads it: copy it there with add_to_library, then search for what you need.',
    );
  }
  return text;
}

const wholeNumber = (value: unknown): number => Math.floor(Number(value));
