/*
 * Replaces a text within a file and writes the whole file back. `editFile` checks the arguments,
 * then the file, then how often the old text occurs, and `writeFile` comes last, so a refusal on
 * the way leaves the file untouched. The refusals are worded so that the model can correct its
 * next call.
 */
import { readFileSync } from 'node:fs';
import { ToolRefusal } from '../definition.ts';
import { asWrittenIn, splitAt } from '../lineEnds.ts';
import { refuseOtherThanText } from './notText.ts';
import { refuseTextInOffice } from './office.ts';
import { checkFile, checkReadable } from './regularFile.ts';
import type { Writer } from './rights.ts';
import { writeFile } from './write.ts';

interface Edit {
  old_string?: unknown;
  new_string?: unknown;
  replace_all?: unknown;
}

/** Replaces a text that occurs once in a file, or everywhere when that is asked for. */
export function editFile(findPath: () => string, edit: Edit, owner: Writer): string {
  const { old_string: old, new_string: replacement, replace_all } = edit;
  if (typeof old !== 'string' || !old) throw new ToolRefusal('old_string must be a non-empty string');
  if (typeof replacement !== 'string') {
    throw new ToolRefusal('new_string must be a string; pass an empty one to delete old_string');
  }
  if (old === replacement) {
    throw new ToolRefusal('old_string and new_string are identical — nothing to change');
  }
  // Called only now, so that a wrong text argument is told before any trouble with the path.
  const path = findPath();
  checkFile(path);
  refuseTextInOffice(path, owner);
  refuseOtherThanText(path);
  checkReadable(path);
  const text = readText(path);
  const pieces = splitAt(text, old);
  // Splitting at n occurrences gives n + 1 pieces: "one two one" split at "one" has three, so the
  // count is 2.
  const count = pieces.length - 1;
  if (count === 0) {
    throw new ToolRefusal(
      'old_string not found in file. Copy the exact text (including whitespace and indentation) from a fresh read_file call — do not retype it from memory.',
    );
  }
  if (count > 1 && replace_all !== true) {
    throw new ToolRefusal(
      `old_string matches ${count} locations in the file. Include more surrounding lines to make it unique, or pass replace_all=true to replace all ${count} occurrences.`,
    );
  }
  // Joining puts the new text in literally; with `String.replace`, a "$&" in it would stand for
  // the old text.
  const edited = pieces.join(asWrittenIn(text, old, replacement));
  writeFile(path, edited, owner);
  const occurrences = count > 1 ? `${count} occurrences` : '1 occurrence';
  return `Successfully edited ${path}: replaced ${occurrences}, file now ${edited.length} characters`;
}

/** Written back, bytes that are no UTF-8 would all have become question marks. */
function readText(path: string): string {
  const bytes = readFileSync(path);
  const text = bytes.toString();
  // Bytes that are not UTF-8 decode to U+FFFD, which encodes as ef bf bd, so the comparison fails
  // for them.
  if (!Buffer.from(text).equals(bytes)) {
    throw new ToolRefusal(
      'the file is not UTF-8 text, so an edit would damage it; it was left as it is. Change it with a script that keeps its encoding.',
    );
  }
  return text;
}
