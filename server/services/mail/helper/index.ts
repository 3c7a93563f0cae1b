import { Worker } from 'node:worker_threads';
import { programFile } from '../../../config.ts';
import { Lines } from '../../../shared/lines.ts';
import { HELPER_ENDED, type Remote, runElsewhere } from '../../../shared/remote.ts';
import { type MessageRecord, type ParseOptions, UnreadableMail } from '../mime/parse.ts';
import type { MailOperations } from './operations.ts';

const IDLE_MS = 60_000;
/** Real mails take milliseconds, and hostile ones seconds. */
const PARSE_TIMEOUT_MS = 60_000;

/** What takes long with much mail, or with a hostile one, and must not keep the backend from answering meanwhile. */
export interface MailHelper extends Omit<Remote<MailOperations>, 'parseMime'> {
  /** Fails with `UnreadableMail` for what will never be read. */
  parse: (source: Buffer, options: ParseOptions) => Promise<MessageRecord>;
  end: () => Promise<void>;
}

/** Runs in a thread that reads the given database, as long as there is something to do. */
export function createMailHelper(file: string, start = startThread): MailHelper {
  const thread = runElsewhere<MailOperations>(() => start(file), { idleMs: IDLE_MS });
  const { findThreads, planThreads, readCopies, readThread, parseMime } = thread.functions;
  // One after another: a mail that ends the thread takes no other one along.
  const parses = new Lines();
  let isEnded = false;

  async function parse(source: Buffer, options: ParseOptions): Promise<MessageRecord> {
    const limit = setTimeout(thread.end, PARSE_TIMEOUT_MS);
    try {
      return await parseMime(source, options);
    } catch (error) {
      const { code, message } = error as NodeJS.ErrnoException;
      const isUnreadable = code === UnreadableMail.CODE || (code === HELPER_ENDED && !isEnded);
      throw isUnreadable ? new UnreadableMail(message) : error;
    } finally {
      clearTimeout(limit);
    }
  }
  return {
    findThreads,
    planThreads,
    readCopies,
    readThread,
    parse: (source, options) => parses.run('', () => parse(source, options)),
    end() {
      isEnded = true;
      return thread.end();
    },
  };
}

function startThread(file: string): Worker {
  return new Worker(programFile('services/mail/helper/thread.ts'), { workerData: { file } });
}
