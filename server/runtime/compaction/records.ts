import { join } from 'node:path';
import { DATA_DIR } from '../../config.ts';
import { readJsonFile, writeJsonFile } from '../../storage/jsonFile.ts';

/** An agent's summary of its older history, carried on from turn to turn. */
export interface CompactionRecord {
  summary: string;
  createdAt: string;
  /** How many entries of the history the summary covers. */
  compactedCount: number;
  /** The text of the last covered event: it finds the covered part again in a later history. */
  lastCompactedContent?: string;
}

const RECORDS_FILE = join(DATA_DIR, 'compactions.json');

export function getRecord(agentId: string): CompactionRecord | undefined {
  return readRecords()[agentId];
}

export function saveRecord(agentId: string, record: CompactionRecord): void {
  writeJsonFile(RECORDS_FILE, { ...readRecords(), [agentId]: record });
}

function readRecords(): Record<string, CompactionRecord | undefined> {
  return readJsonFile(RECORDS_FILE, () => ({}));
}
