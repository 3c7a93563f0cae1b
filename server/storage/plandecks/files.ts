import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { DATA_DIR } from '../../config.ts';
import { isRecord } from '../../shared/isRecord.ts';
import type { Plandeck } from '../../shared/records/plandecks.ts';
import { onceFree } from '../../shared/rename.ts';
import { nextPlandeckId } from '../../shared/rules/plandeckId.ts';
import { changePlandeckMd, tagsOf, toPlandeckMd } from '../../shared/rules/plandeckMarkdown/index.ts';
import { replaceFiles } from '../jsonFile.ts';

/** The records that the system reads, */
export const PLANDECKS_DIR = join(DATA_DIR, 'plandecks');
/** and beside them the texts that people and agents read and edit. */
export const PLANDECKS_MD_DIR = join(DATA_DIR, 'plandecks-md');

/** The id, if it may name a file. */
function _safeId(id: unknown): string {
  if (typeof id !== 'string') throw new Error('Invalid ID');
  if (id.includes('..') || /[/\\]/.test(id)) throw new Error('Invalid ID: path traversal detected');
  return id;
}

const jsonFile = (id: string): string => join(PLANDECKS_DIR, `${_safeId(id)}.json`);
const mdFile = (id: string): string => join(PLANDECKS_MD_DIR, `${_safeId(id)}.md`);

/** The files of a card, which may not be there. */
export const plandeckFiles = (id: string): string[] => [jsonFile(id), mdFile(id)];

export const plandeckExists = (id: string): boolean => existsSync(jsonFile(id));

const idsIn = (folder: string, ending: string): string[] =>
  (existsSync(folder) ? readdirSync(folder) : [])
    .filter(name => name.endsWith(ending))
    .map(name => basename(name, ending));

export const recordIds = (): string[] => idsIn(PLANDECKS_DIR, '.json');
export const markdownIds = (): string[] => idsIn(PLANDECKS_MD_DIR, '.md');

/** When a card was changed last, in milliseconds; its record only tells the day. */
export const changeTimeOf = (id: string): number => statSync(jsonFile(id)).mtimeMs;

export const generateNextPlandeckId = (): string => nextPlandeckId(recordIds());

/** Fails with the parser's own words when the file is damaged. */
export function readRecord(id: string): Plandeck {
  const record: unknown = JSON.parse(onceFree(() => readFileSync(jsonFile(id), 'utf8')));
  if (!isRecord(record)) throw new Error(`Plandeck ${id} is damaged`);
  return withTagList({ ...(record as unknown as Plandeck), id });
}

const withTagList = (card: Plandeck): Plandeck => (card.tags ? { ...card, tags: tagsOf(card) } : card);

/** The text exactly as it was written, or null when there is no such file. */
export function loadPlandeckMd(id: string): string | null {
  const file = mdFile(id);
  return existsSync(file) ? onceFree(() => readFileSync(file, 'utf8')) : null;
}

export const hashOf = (markdown: string): string =>
  createHash('sha256').update(markdown, 'utf8').digest('hex');

/** Stores a record, and what is new in it also in its Markdown, if it has any `before`. */
export function _writePlandeckPair(record: Plandeck, before?: Plandeck): Plandeck {
  const card = withTagList(record);
  const markdown = before && loadPlandeckMd(card.id);
  return writeWithMarkdown(
    card,
    markdown?.trim() ? changePlandeckMd(markdown, before!, card) : toPlandeckMd(card),
  );
}

/** Stores a record with the Markdown that it was made from; answers it as it is stored. */
export function writeWithMarkdown(record: Plandeck, markdown: string): Plandeck {
  const stored = { ...record, mdHash: hashOf(markdown) };
  console.log(`[Plandeck] Saved ${stored.id} (${stored.name}), ${stored.workflow?.length ?? 0} step(s)`);
  // Should the backend be killed between the two, the next reader finds the new text and completes the record.
  replaceFiles([{ file: mdFile(stored.id), content: markdown }, recordFile(stored)]);
  return stored;
}

/** Leaves the Markdown as somebody has written it. */
export const writeRecord = (record: Plandeck): void => replaceFiles([recordFile(record)]);

const recordFile = (record: Plandeck) => ({
  file: jsonFile(record.id),
  content: JSON.stringify(record, null, 2),
});

/** Answers whether both are gone. The Markdown goes first: a listing would make a record of it again. */
export const removePlandeckFiles = (id: string): boolean => [mdFile(id), jsonFile(id)].every(remove);

function remove(file: string): boolean {
  try {
    onceFree(() => rmSync(file, { force: true }));
    return true;
  } catch (error) {
    console.warn('[Plandeck]', (error as Error).message);
    return false;
  }
}
