/*
 * Builds the file tools for one owner, each with a description, a parameter schema and an execute
 * function. An execute function resolves the raw path argument, then leaves the reading or writing
 * to a helper, and the text it gives back is the result for the caller. All of this runs inside
 * the callback given to answer, next to a heading for errors, so a refused path is raised there as
 * well. Nothing is kept here between calls.
 */
import { statSync } from 'node:fs';
import {
  answer,
  FLAG,
  isUsualWhenAppending,
  isUsualWhenReplacing,
  NUMBER,
  parameters,
  TEXT,
  type ToolFamily,
  ToolRefusal,
  textOf,
  yesOrNo,
} from '../definition.ts';
import { PATH_RULE_NOTE, resolveAllowed, resolveExisting } from '../paths.ts';
import { editFile } from './edit.ts';
import { listFolder } from './listFolder.ts';
import { readPage } from './readPage.ts';
import { appendText, decodeBase64, writeFile } from './write.ts';

/**
 * Serves the tools that may create their file; reading and editing use resolveExisting instead.
 */
const pathOf = (args: Record<string, unknown>): string => resolveAllowed(args.file_path);
const existingPathOf = (args: Record<string, unknown>): string => resolveExisting(args.file_path);

/**
 * Spread into both whole-file writers, so that they treat surplus arguments alike.
 */
const REPLACING = {
  ignores: isUsualWhenReplacing,
  instead:
    'The text is written as it is, in place of the whole file: edit_file changes a part of it, append_file adds to its end, and write_file_safe decodes base64.',
};

/** A text that was left out makes an empty file, but empties none. */
function contentOf({ content }: Record<string, unknown>, path: string): string {
  // Undefined and null both count as left out, while "" doesn't. A missing file gives no size and
  // an empty one gives 0, so only a file with something in it is protected: null for a file of
  // 1200 bytes is refused, null for one of 0 bytes goes on.
  if ((content ?? null) === null && statSync(path, { throwIfNoEntry: false })?.size) {
    throw new ToolRefusal('content is missing, so the file stays as it is; "" empties it');
  }
  return textOf(content);
}

/**
 * The execute functions hold on to the owner they were made with, so a set of tools belongs to
 * that owner alone.
 */
export const fileTools: ToolFamily = owner => ({
  read_file: {
    description: `Read a text file, or the text of a Word, Excel, PowerPoint or PDF file, by line range. PAGED TOOL — large files are returned one page at a time (default 2000 lines, hard cap 5000 lines, max 64KB per page ≈ 20k Chinese chars). The header "[lines start-end of N]" shows your position; if it says "continue with offset=Z", call again with offset=Z to get the NEXT page. For long files: read pages in ascending order and extract what you need as you go — do NOT re-read earlier pages.${PATH_RULE_NOTE}`,
    parameters: parameters(
      { file_path: TEXT },
      {
        offset: {
          ...NUMBER,
          description:
            'Start line, 1-based (default 1). To continue after a page, pass the offset shown in the previous header.',
        },
        limit: { ...NUMBER, description: 'Max lines to read (default 2000, hard cap 5000)' },
      },
    ),
    isPaged: true,
    // offset and limit are passed on as they came; defaults and caps aren't applied here.
    execute: (args, call) =>
      answer('Error reading file', () =>
        readPage(existingPathOf(args), args.offset, args.limit, owner.files, call),
      ),
  },

  write_file: {
    ...REPLACING,
    description: `Write content to a text file (creates parent dirs if needed). For large content (>10KB) or content with many quotes/backslashes/newlines, use write_file_safe with encoding='base64' instead.${PATH_RULE_NOTE}`,
    parameters: parameters({ file_path: TEXT, content: TEXT }),
    execute: args =>
      answer('Error writing file', () => {
        const path = pathOf(args);
        // Has to come before writeFile, since it looks at the size of the old file; a refusal here
        // leaves that file untouched.
        const content = contentOf(args, path);
        writeFile(path, content, owner);
        // Counts UTF-16 units, not bytes: "é" is 1, most emoji are 2 or more.
        return `Successfully wrote ${content.length} characters to ${path}`;
      }),
  },

  write_file_safe: {
    ...REPLACING,
    gate: 'listed',
    description: `Write content to a text file with safer transport encoding. encoding='base64' avoids JSON escaping issues for large content or content with many quotes, backslashes, or newlines. This still OVERWRITES the whole file and creates NO backup; for a partial change, read first and use edit_file.${PATH_RULE_NOTE}`,
    parameters: parameters(
      { file_path: TEXT, content: TEXT },
      { encoding: { ...TEXT, enum: ['text', 'base64'] } },
    ),
    execute: args =>
      answer('Error writing file', () => {
        const path = pathOf(args);
        const text = contentOf(args, path);
        // The case of the encoding doesn't matter, so "BASE64" decodes too; other values leave the
        // text as it is. Decoding comes before the write, so if it throws, nothing has been
        // replaced.
        const content = textOf(args.encoding).toLowerCase() === 'base64' ? decodeBase64(text) : text;
        writeFile(path, content, owner);
        // The length is that of the decoded content: "aGk=" has 4 characters but is reported as
        // the 2 of "hi".
        return `Successfully wrote ${path} (${content.toString().length} characters)`;
      }),
  },

  append_file: {
    ignores: isUsualWhenAppending,
    gate: 'listed',
    description: `Append content to a text file (creates parent dirs if needed).${PATH_RULE_NOTE}`,
    parameters: parameters({ file_path: TEXT, content: TEXT }),
    execute: args =>
      answer('Error appending file', () => {
        const path = pathOf(args);
        // Needs no contentOf, because a text left out can't empty a file that is only added to.
        const content = textOf(args.content);
        // True when the old end had no line break: "b" after a file ending in "a" makes the line
        // "ab", which the note tells the caller.
        const goesOn = appendText(path, content, owner);
        const note = goesOn ? '\nThe last line had no line break, so the text goes on in it.' : '';
        return `Successfully appended ${content.length} characters to ${path}${note}`;
      }),
  },

  edit_file: {
    description: `Edit a text file by exact string replacement — the preferred way to change PART of a file (no whole-file rewrite). old_string must match the file content EXACTLY, including whitespace, indentation and line breaks; it must be UNIQUE in the file unless replace_all=true. Read the relevant section with read_file first and copy the text verbatim — do not retype from memory. Empty new_string deletes old_string.${PATH_RULE_NOTE}`,
    parameters: parameters(
      {
        file_path: TEXT,
        old_string: {
          ...TEXT,
          description:
            'Exact text to replace (verbatim from read_file; unique in the file unless replace_all)',
        },
        new_string: { ...TEXT, description: 'Replacement text (empty string deletes old_string)' },
      },
      {
        replace_all: {
          ...FLAG,
          description: 'Replace every occurrence instead of requiring a unique match',
        },
      },
    ),
    // The path is handed over as a function, so it is resolved, or refused, only when editFile
    // asks for it.
    execute: args => answer('Error editing file', () => editFile(() => existingPathOf(args), args, owner)),
  },

  list_directory: {
    // As in `recursive: false`.
    ignores: (_name, value) => yesOrNo(value) === false,
    description: `List files and directories in a given path.${PATH_RULE_NOTE}`,
    parameters: parameters({}, { dir_path: TEXT, path: TEXT }),
    // With || an empty string counts as not given: dir_path "" and path "src" list src. dir_path
    // wins when both are filled, and "." stands in when neither is.
    execute: args =>
      answer('Error listing directory', () =>
        listFolder(resolveExisting(args.dir_path || args.path || '.', 'Directory')),
      ),
  },
});

// Set after the arrow function is made, as a property on it; the answer doesn't depend on any
// argument.
fileTools.isNeeded = () => true;
