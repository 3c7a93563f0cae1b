import { workerData } from 'node:worker_threads';
import Database from 'better-sqlite3';
import { answerCalls } from '../../../shared/remote.ts';
import { Statements } from '../database/statements.ts';
import { readCopies } from '../imap/copies.ts';
import { readThread } from '../messages/read.ts';
import { type ParseOptions, parseMime } from '../mime/parse.ts';
import { findThreads, type ThreadSearch } from '../search/findThreads.ts';
import { planThreads } from '../threads/plan.ts';

let opened: Statements | null = null;

function database(): Statements {
  opened ??= new Statements(new Database(workerData.file, { readonly: true, timeout: 5000 }));
  return opened;
}

const operations = {
  /** A buffer arrives as plain bytes. */
  parseMime: (source: Uint8Array, options: ParseOptions) =>
    parseMime(Buffer.from(source.buffer, source.byteOffset, source.byteLength), options),
  findThreads: (search: ThreadSearch) => findThreads(database(), search),
  /** As JSON: a long thread is handed on as it is, and takes nobody's time on its way. */
  readThread: (threadId: string) => {
    const thread = readThread(database(), threadId);
    return thread && Buffer.from(JSON.stringify(thread));
  },
  readCopies: (folderId: string) => readCopies(database(), folderId),
  planThreads: (accountId: string) => planThreads(database(), accountId),
};

export type MailOperations = typeof operations;

answerCalls(operations);
