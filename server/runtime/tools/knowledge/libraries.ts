/*
 * Gives agents the tools to make, fill, list, search, index and tidy up libraries. The tools hold
 * no state: they check the arguments, hand the work to the `libraries` service and turn its
 * results into short texts or JSON. Each tool that takes a library id passes it through `existing`
 * before the service is asked about that library, so an unknown id ends in a refusal that lists
 * the known ones. Adding copies the files first and then indexes them in one run; the three
 * indexing tools report files that couldn't be read through `unread`.
 */
import { statSync } from 'node:fs';
import { basename } from 'node:path';
import { isRecord } from '../../../shared/isRecord.ts';
import { isText } from '../../../shared/isText.ts';
import type { IndexRun } from '../../../shared/records/libraries.ts';
import { passageOf } from '../../../shared/rules/text/passage.ts';
import {
  answer,
  NUMBER,
  parameters,
  refuseUnknown,
  TEXT,
  type ToolFamily,
  ToolRefusal,
  textOf,
} from '../definition.ts';
import { anyJsonOf, isListOf, jsonOf } from '../jsonArguments.ts';
import { resolveExisting } from '../paths.ts';
import type { AgentLibraries } from './types.ts';

/**
 * The id may hold letters, digits and hyphens, so `[[library:a_b]]` doesn't match. The query is
 * optional, and can't contain square brackets. The pattern isn't anchored: the first reference
 * within a longer text is found.
 */
const REFERENCE = /\[\[library:([A-Za-z0-9-]+)(?:\|query:([^[\]]+))?\]\]/;
const QUERY_TYPE = { ...TEXT, enum: ['keyword', 'semantic', 'hybrid'] };
const SCHEMA = { ...TEXT, description: 'The whole schema as JSON' };

/**
 * Upper bound of a listing, whatever limit the agent asks for.
 */
const MAX_ENTRIES = 200;
const ENTRY_IDS = ' Use list_library_entries to find entry ids.';
/**
 * Used for the tool's description, for the extra arguments it takes and for the refusal of unknown
 * ones, so the three agree. `listEntries` has to know each of these names.
 */
const FILTERS = ['source_path', 'content_summary', 'batch_id'];

/** Collections of files, which agents know as data graphs. */
export const libraryTools: ToolFamily = ({ libraries }) => ({
  list_libraries: {
    description: 'List all data graphs (资料图谱) as JSON with id, name, description and path.',
    parameters: parameters({}),
    execute() {
      const found = libraries.list();
      return found.length > 0 ? asJson({ libraries: found }) : 'No data graphs found.';
    },
  },

  create_library: {
    description: 'Create a new data graph (资料图谱).',
    parameters: parameters({ name: TEXT }, { description: TEXT, schema_json_str: SCHEMA }),
    // A ToolRefusal reaches the agent as "Error: " and its message; another error is put behind
    // the label given here.
    execute: args =>
      answer('Error creating library', () => {
        const name = textOf(args.name);
        // Parsed before the library is made, so that broken JSON leaves no library behind. Without
        // the argument the schema is undefined, which `create` accepts.
        const schema = anyJsonOf(args, 'schema_json_str');
        const id = libraries.create({ name, description: textOf(args.description), schema });
        return `Library '${name}' created with id: ${id}`;
      }),
  },

  get_library_schema: {
    description: "Read a data graph's schema.",
    parameters: parameters({ library_id: TEXT }),
    execute: ({ library_id }) =>
      answer('Error reading schema', () => libraries.readSchema(existing(libraries, library_id))),
  },

  update_library_schema: {
    description: "Replace a data graph's schema by a full new one.",
    parameters: parameters({ library_id: TEXT, schema_json_str: SCHEMA }),
    execute: args =>
      answer('Error updating schema', () => {
        const id = existing(libraries, args.library_id);
        const schema = anyJsonOf(args, 'schema_json_str');
        // Here a missing schema is refused, since there would be nothing to replace the old one
        // with.
        if (schema === undefined) throw new ToolRefusal('schema_json_str required: the whole schema as JSON');
        libraries.changeSchema(id, schema);
        return `Library ${id} schema updated.`;
      }),
  },

  add_to_library: {
    description:
      'Copy files into a data graph, and parse, chunk, embed and index them. Verify with list_library_entries filtered on the batch_id, then search a known phrase.',
    parameters: parameters(
      {
        library_id: TEXT,
        source_files_json: { ...TEXT, description: 'JSON array of absolute file paths' },
      },
      { batch_label: { ...TEXT, description: "The entries' batch_id" } },
    ),
    execute: args =>
      answer('Error adding to library', async () => {
        const id = existing(libraries, args.library_id);
        const files = anyJsonOf(args, 'source_files_json');
        // Also catches a missing argument, a single string and a list with anything but texts in
        // it.
        if (!isListOf(isText)(files) || files.length === 0) {
          throw new ToolRefusal('source_files_json must be a non-empty JSON array');
        }
        const names: string[] = [];
        const added: string[] = [];
        for (const file of files) {
          const path = resolveExisting(file);
          // Without this option a missing file would throw an error of Node's own, and the agent
          // wouldn't get the refusal below with the path as it wrote it.
          const stats = statSync(path, { throwIfNoEntry: false });
          if (!stats) throw new ToolRefusal(`File not found: ${file}`);
          if (!stats.isFile()) throw new ToolRefusal(`Not a file: ${file}. Name each file of a folder`);
          // The library chooses the name: a file whose name is taken by another source gets a
          // different one, and a file added before keeps its own.
          const name = await libraries.copyFile(id, path);
          names.push(name);
          // The source is named only where the copy is called differently, as in "contract-2.md
          // (from /b/contract.md)".
          added.push(name === basename(path) ? name : `${name} (from ${path})`);
        }
        // A file that is listed twice replaces its own copy and yields the same name twice; the
        // set has it indexed once.
        const run = await libraries.indexFiles(id, [...new Set(names)], textOf(args.batch_label));
        return `Added ${run.indexed} file(s) to library ${id}: ${added.join(', ')}${unread(run)}`;
      }),
  },

  list_library_entries: {
    description: 'List entries of a data graph, by default 50, at most 200; filters are substrings.',
    parameters: parameters(
      { library_id: TEXT },
      {
        filters_json: {
          ...TEXT,
          description: `JSON object with any of ${FILTERS.join(', ')}`,
        },
        limit: NUMBER,
      },
    ),
    alsoTakes: FILTERS,
    execute: args =>
      answer('Error listing library entries', () => {
        // Whatever isn't one of the three named arguments is taken for a filter, so agents may
        // pass `batch_id` directly instead of inside `filters_json`.
        const { library_id, filters_json, limit: wanted, ...others } = args;
        // Where a filter is given both ways, the one in `filters_json` wins because it is spread
        // last.
        const filters = { ...others, ...jsonOf(args, 'filters_json', isRecord, 'a JSON object') };
        // An unknown filter is refused rather than ignored, or the agent would take the unfiltered
        // list for a filtered one.
        refuseUnknown(Object.keys(filters), FILTERS, { whose: 'entries have', listed: 'Filters:' });
        const texts = Object.fromEntries(Object.entries(filters).map(([name, text]) => [name, textOf(text)]));
        const limit = Math.min(countOf(wanted, 50), MAX_ENTRIES);
        // Asks for one entry more than will be shown, which tells whether there are others without
        // counting them.
        const entries = libraries.listEntries(existing(libraries, library_id), texts, limit + 1);
        if (entries.length === 0) return 'No entries found.';
        const lines = entries.map(({ id, content_summary, source_path }) => {
          // Line breaks become spaces so that each entry takes up exactly one line.
          const text = beginning(content_summary, 80).replace(/\s+/g, ' ').trim();
          return `- ${id}: ${text}${fileOf(source_path)}`;
        });
        // With a limit of 50 and 51 entries found, the line at index 50 gives way to the notice,
        // and 50 entries remain.
        if (entries.length > limit) lines.splice(limit, 1, '(There are more; filters find the others.)');
        return lines.join('\n');
      }),
  },

  get_library_entry: {
    description: 'Read one entry of a data graph by id.',
    parameters: parameters({ library_id: TEXT, entry_id: TEXT }),
    execute: ({ library_id, entry_id }) =>
      answer('Error reading entry', () => {
        const [library, id] = [existing(libraries, library_id), textOf(entry_id)];
        const entry = libraries.getEntry(library, id);
        if (!entry) throw new ToolRefusal(`Entry ${id} not found in library ${library}.${ENTRY_IDS}`);
        return asJson(entry);
      }),
  },

  search_library: {
    description: 'Search one data graph by keyword, by meaning, or both (hybrid, the default).',
    parameters: parameters({ library_id: TEXT, query: TEXT }, { query_type: QUERY_TYPE, limit: NUMBER }),
    async execute({ library_id, query, query_type, limit }) {
      // A missing or empty type means hybrid.
      const type = textOf(query_type) || 'hybrid';
      const wanted = textOf(query);
      const id = existing(libraries, library_id);
      const found = await libraries.search(id, wanted, type, countOf(limit, 10));
      if (found.length === 0) return 'No matching entries found.';
      return found
        .map(({ id, content_summary, score, match_text, context_text }, index) => {
          // Hits found by their words alone have no score and show none; a score of 0.8 reads
          // "(score: 0.800)". Comparing with undefined keeps a score of 0 visible.
          const relevance = score === undefined ? '' : ` (score: ${score.toFixed(3)})`;
          const lines = [`${index + 1}. [${id}] ${beginning(content_summary, 200)}${relevance}`];
          if (match_text) lines.push(`   Match: ${passageOf(match_text, wanted, 150)}`);
          // The context is shown only together with the match that it surrounds.
          if (match_text && context_text) lines.push(`   Ctx: ${beginning(context_text, 200)}`);
          return lines.join('\n');
        })
        .join('\n');
    },
  },

  search_libraries: {
    description:
      'Search all data graphs at once, in the same way. Read a hit with get_library_entry, its file with read_file.',
    parameters: parameters({ query: TEXT }, { query_type: QUERY_TYPE, limit: NUMBER }),
    async execute({ query, query_type, limit }) {
      const type = textOf(query_type) || 'hybrid';
      const wanted = textOf(query);
      // Null in place of an id searches all libraries.
      const found = await libraries.search(null, wanted, type, countOf(limit, 10));
      if (found.length === 0) return 'No matching entries found in any library.';
      // Hits carry only the id of their library, so the names are looked up once for all of them.
      // The id stands in where no name is found.
      const names = new Map(libraries.list().map(({ id, name }) => [id, name]));
      return found
        .map(({ id, library_id, content_summary, match_text }, index) => {
          const name = names.get(library_id) ?? library_id;
          // Both ids are given because `get_library_entry` needs both.
          const place = `(library_id: ${library_id}, entry_id: ${id})`;
          const lines = [`${index + 1}. [${name}] ${beginning(content_summary, 200)} ${place}`];
          if (match_text) lines.push(`   Match: ${passageOf(match_text, wanted, 150)}`);
          return lines.join('\n');
        })
        .join('\n');
    },
  },

  update_library_index: {
    description:
      'Full rebuild: clears all vectors of a data graph and re-embeds every raw file. Slow. For new or changed files use auto_index_library.',
    parameters: parameters({ library_id: TEXT }),
    execute: ({ library_id }) =>
      answer('Error rebuilding index', async () => {
        const id = existing(libraries, library_id);
        // Waits for its turn if the library is being indexed already, and answers only after the
        // run has ended.
        const run = await libraries.rebuildIndex(id);
        return `Library ${id} index rebuilt: ${run.indexed} file(s) re-embedded.${unread(run)}`;
      }),
  },

  delete_library_entry: {
    description:
      'Delete one entry of a data graph. Its raw file stays, and is indexed again only once it was added again.',
    parameters: parameters({ library_id: TEXT, entry_id: TEXT }),
    execute: ({ library_id, entry_id }) =>
      answer('Error deleting entry', async () => {
        const [library, id] = [existing(libraries, library_id), textOf(entry_id)];
        // `deleteEntry` answers nothing, so this check is what keeps an unknown id from being
        // reported as deleted.
        if (!libraries.getEntry(library, id)) throw new ToolRefusal(`Entry ${id} not found.${ENTRY_IDS}`);
        await libraries.deleteEntry(library, id);
        return `Entry ${id} deleted from library ${library}.`;
      }),
  },

  resolve_library_reference: {
    description:
      'Turn a reference [[library:<id>]] or [[library:<id>|query:<term>]] into the content it stands for.',
    parameters: parameters({
      reference: { ...TEXT, description: '完整引用串，如 [[library:xxx|query:关键词]]' },
    }),
    execute: ({ reference }) =>
      answer('Error resolving reference', async () => {
        // Without a match all three are undefined. With a match, `query` alone can be missing.
        const [found, given, query] = REFERENCE.exec(textOf(reference)) ?? [];
        if (!found) {
          throw new ToolRefusal(
            'Invalid reference format. Use [[library:<id>]] or [[library:<id>|query:<term>]]',
          );
        }
        const id = existing(libraries, given);
        // The library is sure to be found: `existing` has just seen the id in the same list, and
        // nothing is awaited in between.
        const { name, description } = libraries.list().find(library => library.id === id)!;
        // A reference without a query stands for the library itself, so its data are the answer
        // and nothing is searched.
        if (!query) return asJson({ id, name, description });
        const entries = await libraries.search(id, query, 'hybrid', 5);
        if (entries.length === 0) return `No entries matching '${query}' in ${name}.`;
        return entries
          .map(({ content_summary, match_text }, index) => {
            // Falls back to the summary where a hit has no matching text, and to an empty text
            // where it has neither.
            return `${index + 1}. ${passageOf(match_text || (content_summary ?? ''), query, 300)}`;
          })
          .join('\n');
      }),
  },

  auto_index_library: {
    description:
      "Index only a data graph's new or changed raw files. This is the default for routine maintenance.",
    parameters: parameters({ library_id: TEXT }),
    execute: ({ library_id }) =>
      answer('Error auto-indexing', async () => {
        const id = existing(libraries, library_id);
        const run = await libraries.autoIndex(id);
        // The part is left out where the run gives no such number; a 0 would be shown.
        const skipped = run.skipped === undefined ? '' : `, ${run.skipped} unchanged skipped`;
        return `Auto-index completed for library ${id}: ${run.indexed} file(s) indexed${skipped}.${unread(run)}`;
      }),
  },
});

// Looks for the opening characters only, so a malformed reference counts too, and the agent can
// learn the right format from the refusal.
libraryTools.isNeeded = ({ text }) => text.includes('[[library:');

/** Answers the id. Where there is no such library, "nothing found" would be taken for an answer. */
function existing(libraries: AgentLibraries, library_id: unknown): string {
  const id = textOf(library_id);
  // Only ids count. An agent that passes a name is refused, and finds the id beside that name in
  // the message.
  const all = libraries.list();
  if (all.some(library => library.id === id)) return id;
  const known = all.map(library => `${library.id} (${library.name})`).join(', ') || 'none yet';
  throw new ToolRefusal(`Library ${id} not found. Libraries: ${known}`);
}

const asJson = (value: object): string => JSON.stringify(value, null, 2);
/**
 * Null, as in an entry without a summary, becomes an empty text.
 */
const beginning = (text: string | null, length: number): string => (text ?? '').slice(0, length);
/** What the user calls it. */
const fileOf = (path: string | null): string => (path ? ` (file: ${basename(path)})` : '');
/**
 * Turns what the agent passed into a whole number of at least 1. With a usual count of 50, "7.9"
 * gives 7 and -3 gives 1, while 0, 0.5, a missing value and a word all give 50.
 */
const countOf = (value: unknown, usual: number): number => Math.max(1, Math.floor(Number(value)) || usual);

/** The files that couldn't be read: the agent would otherwise take them for indexed. */
const unread = ({ failed = [] }: IndexRun): string =>
  failed.map(({ file, error }) => `\nNot indexed: ${file} (${error})`).join('');
