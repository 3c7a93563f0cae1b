/*
 * Puts onto disk what agents write: whole files through writeFile, additions through appendText.
 * Both settle first whether the agent may write there and whether the target can take such
 * content, and only then create missing folders and write. Errors from files held open by another
 * program are reworded for the agent. At the end, a change to a persona is broadcast.
 */
import {
  accessSync,
  appendFileSync,
  closeSync,
  constants,
  existsSync,
  mkdirSync,
  openSync,
  readFileSync,
  readSync,
  statSync,
} from 'node:fs';
import { basename, dirname, extname, resolve } from 'node:path';
import { broadcast } from '../../../events/sse.ts';
import { encodingOfFile } from '../../../shared/encoding.ts';
import { wasOpenElsewhere } from '../../../shared/rename.ts';
import { replaceFile } from '../../../storage/jsonFile.ts';
import { AGENTS_DIR } from '../../../storage/personas/index.ts';
import { followLinks } from '../../../storage/places.ts';
import { ToolRefusal } from '../definition.ts';
import { refuseOtherThanText } from './notText.ts';
import { refuseTextInOffice } from './office.ts';
import { checkFile } from './regularFile.ts';
import { checkRight, type Writer } from './rights.ts';

/**
 * Checking the encoding means reading the whole file into memory, so larger files are appended to
 * without that check.
 */
const MAX_CHECKED_BYTES = 10 * 1024 * 1024;

/** Replaces a file whole or not at all. A link stays a link, and a script stays executable. */
export function writeFile(path: string, content: string | Buffer, owner: Writer): void {
  // The whole new text is known here, so an agent without script rights can still save its own
  // persona, provided its settings stay equal.
  checkRight(path, content.toString(), owner);
  refuseTextInOffice(path, owner, content);
  mkdirSync(dirname(path), { recursive: true });
  const existing = statSync(path, { throwIfNoEntry: false });
  if (existing) {
    checkFile(path);
    // Replacing a file needs no right to write it: its protection would count for nothing.
    accessSync(path, constants.W_OK);
    // The replacement goes to what the link points to. The mask keeps the permission bits and
    // drops the file type: 0o100755 becomes 0o755.
    const place = followLinks(path);
    sayIfOpen(place, () => replaceFile(place, content, { mode: existing.mode & 0o7777 }));
  } else replaceFile(path, content);
  announcePersona(path);
}

/** Answers whether the text goes on in the last line, which had no end. */
export function appendText(path: string, content: string, owner: Writer): boolean {
  // With null for the content, an agent that may not run scripts can append to no persona, not
  // even its own.
  checkRight(path, null, owner);
  refuseTextInOffice(path, owner);
  let goesOn = false;
  if (existsSync(path)) {
    checkFile(path);
    refuseOtherThanText(path);
    checkEncoding(path, content);
    // This has to be found out before the write, which changes the last byte. After "abc", adding
    // "def" goes on in the line; adding "\ndef" or nothing doesn't.
    goesOn = !/^(\r?\n|$)/.test(content) && hasOpenLine(path);
  }
  mkdirSync(dirname(path), { recursive: true });
  sayIfOpen(path, () => appendFileSync(path, content));
  announcePersona(path);
  return goesOn;
}

function sayIfOpen(path: string, write: () => void): void {
  try {
    write();
  } catch (error) {
    if (!wasOpenElsewhere(error, path)) throw error;
    const reason = `another program has ${path} open. Ask the user to close it there, then write again.`;
    throw new Error(reason, { cause: error });
  }
}

function hasOpenLine(path: string): boolean {
  const { size } = statSync(path);
  // An empty file has no last byte, and the position below would be -1.
  if (size === 0) return false;
  const file = openSync(path, 'r');
  const last = Buffer.alloc(1);
  readSync(file, last, 0, 1, size - 1);
  closeSync(file);
  return last[0] !== 0x0a;
}

/** Two encodings in one file would make rubbish of one half, whatever reads it. */
function checkEncoding(path: string, content: string): void {
  if (statSync(path).size > MAX_CHECKED_BYTES) return;
  const encoding = encodingOfFile(readFileSync(path));
  // Plain ASCII has the same bytes in UTF-8 and in the other encodings let through here, but not
  // in UTF-16, where a character takes at least two bytes.
  const isAlike = encoding === 'utf-8' || (!encoding.startsWith('utf-16') && /^[\x00-\x7f]*$/.test(content));
  if (!isAlike) {
    throw new ToolRefusal(
      `the file is written in ${encoding}, and what is appended would be UTF-8; it was left as it is. Append with a script that keeps its encoding, or write all of it anew with write_file.`,
    );
  }
}

export function decodeBase64(text: string): Buffer {
  const packed = text.replace(/\s/g, '');
  const bytes = Buffer.from(packed, 'base64');
  // Buffer.from skips what it can't decode instead of throwing, so only encoding again shows a
  // loss. "aGk" gives back "aGk=" and is refused for its missing padding; line breaks were removed
  // before and do no harm.
  if (bytes.toString('base64') !== packed) {
    throw new ToolRefusal(
      'content is not valid base64. Either send valid base64, or use encoding="text" to write plain text.',
    );
  }
  return bytes;
}

/** An agent may rewrite agents, itself included; whoever shows them reads the file again. */
function announcePersona(path: string): void {
  // The extension keeps its case so that basename can cut it off: "a1.MD" gives the id "a1".
  const extension = extname(path);
  if (extension.toLowerCase() !== '.md' || !isSameFolder(dirname(path), AGENTS_DIR)) return;
  broadcast('agent_updated', { id: basename(path, extension) });
}

function isSameFolder(a: string, b: string): boolean {
  const [first, second] = [resolve(a), resolve(b)];
  return process.platform === 'win32' ? first.toLowerCase() === second.toLowerCase() : first === second;
}
