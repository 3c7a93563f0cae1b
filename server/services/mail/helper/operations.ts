import type { Statements } from '../database/statements.ts';
import { readCopies } from '../imap/copies.ts';
import { findDoubtful } from '../imap/readAgain.ts';
import { readThread } from '../messages/read.ts';
import { type ParseOptions, parseMime } from '../mime/parse.ts';
import { findThreads, type ThreadSearch } from '../search/findThreads.ts';
import { planThreads } from '../threads/plan.ts';

/** What may take long. The database is opened by those who need it. */
export function mailOperations(open: () => Statements) {
  return {
    /** A buffer arrives as plain bytes. */
    parseMime: ({ buffer, byteOffset, byteLength }: Uint8Array, options: ParseOptions) =>
      parseMime(Buffer.from(buffer, byteOffset, byteLength), options),
    findThreads: (search: ThreadSearch) => findThreads(open(), search),
    /** As JSON: a long thread is handed on as it is, and takes nobody's time on its way. */
    readThread(threadId: string) {
      const thread = readThread(open(), threadId);
      return thread && Buffer.from(JSON.stringify(thread));
    },
    readCopies: (folderId: string) => readCopies(open(), folderId),
    findDoubtful: (accountId: string) => findDoubtful(open(), accountId),
    planThreads: (accountId: string) => planThreads(open(), accountId),
  };
}

export type MailOperations = ReturnType<typeof mailOperations>;
