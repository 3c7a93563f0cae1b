/*
 * Finds library references in a prompt and appends what they stand for, leaving the text itself as
 * written. Each distinct reference resolves to a README, a stored entry, or an instruction to
 * search. What can't be found becomes a message in the prompt instead of an error, so a bad
 * reference doesn't stop a run.
 */
import { readFileSync } from 'node:fs';
import { join, resolve as resolvePath } from 'node:path';
import { DATA_DIR, LIBRARIES_DIR } from '../../../config.ts';
import { queryGet } from '../../../models/db.ts';
import { canNameFile } from '../../../shared/rules/files/fileName.ts';

/**
 * The second group is undefined without a bar but an empty string after a bare one, and resolve()
 * treats these differently.
 */
const REFERENCE = /\[\[library:([^|[\]]*)(?:\|([^[\]]*))?\]\]/g;
const QUERY = 'query:';

interface LibraryEntry {
  extracted_path: string | null;
  content_summary: string | null;
  metadata_json: string | null;
}

/** Adds what the text refers to as `[[library:<id>]]`, `[[library:<id>|<entry>]]` or `[[library:<id>|query:<words>]]`. */
export function injectLibraryReferences(text: string): string {
  // Keyed by the reference as written, in order of first appearance: a repeat is dropped, but
  // `[[library: lib ]]` and `[[library:lib]]` count as two. Injected text is not searched for
  // further references.
  const references = new Map([...text.matchAll(REFERENCE)].map(match => [match[0], match]));
  const sections = [...references.values()].flatMap(([reference, library = '', part]) => {
    const resolved = resolve(library.trim(), part?.trim());
    return resolved ? [`Reference: ${reference}\nType: ${resolved.type}\n\n${resolved.text}`] : [];
  });
  if (sections.length === 0) return text;
  return `${text}

---

[Library References]

${sections.join('\n\n---\n\n')}

[Instruction] When a library reference above is a "query" type, you MUST use the search_library tool to retrieve relevant content. When it is an "entry" type, use the provided content as context.`;
}

function resolve(libraryId: string, part: string | undefined): { type: string; text: string } | null {
  if (!libraryId) return null;
  if (part === undefined) return { type: 'library', text: readReadme(libraryId) };
  if (part.startsWith(QUERY)) {
    const query = part.slice(QUERY.length).trim();
    const text = `Please use the search_library tool to retrieve relevant entries from library "${libraryId}" with query: "${query}".`;
    return { type: 'query', text };
  }
  const entry = findEntry(libraryId, part);
  if (entry) return { type: 'entry', text: describeEntry(part, entry) };
  const text = `Entry "${part}" not found in library "${libraryId}". You may search for it using the search_library tool.`;
  return { type: 'entry_not_found', text };
}

function readReadme(libraryId: string): string {
  const missing = `[Library ${libraryId} README not found]`;
  // The id becomes part of a path, so one that can't name a file, such as ".", is answered like a
  // missing README.
  if (!canNameFile(libraryId)) return missing;
  try {
    return readFileSync(join(LIBRARIES_DIR, libraryId, 'README.md'), 'utf8');
  } catch {
    return missing;
  }
}

function findEntry(libraryId: string, entryId: string): LibraryEntry | null {
  return queryGet<LibraryEntry>(
    `SELECT extracted_path, content_summary, metadata_json FROM library_entries WHERE library_id = ? AND id = ?`,
    [libraryId, entryId],
  );
}

function describeEntry(entryId: string, entry: LibraryEntry): string {
  // Passed as a function so that a failed file read is caught in readJson() too.
  const content = entry.extracted_path && readJson(() => readFileSync(contentFile(entry), 'utf8'));
  return `[Library Entry ${entryId}]
Summary: ${entry.content_summary ?? ''}
Metadata: ${readJson(() => entry.metadata_json ?? '') || '{}'}
Content: ${content || ''}`;
}

/** Rows name files by their path within the data directory. */
const contentFile = (entry: LibraryEntry) => resolvePath(DATA_DIR, entry.extracted_path!, 'content.json');

/** On one line; empty when there is none, or none that can be read. */
function readJson(read: () => string): string {
  try {
    // Parsing and writing again strips line breaks and indentation; text that isn't JSON throws
    // and ends up empty.
    return JSON.stringify(JSON.parse(read()));
  } catch {
    return '';
  }
}
