import { Worker } from 'node:worker_threads';
import { programFile } from '../../../config.ts';
import { Lines } from '../../../shared/lines.ts';
import { HELPER_ENDED, type Remote, runElsewhere } from '../../../shared/programs/remote.ts';
import { isDamage } from '../database/damage.ts';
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
export function createMailHelper(file: string, start = startThread, onDamage = () => {}): MailHelper {
  const thread = runElsewhere<MailOperations>(() => start(file), { idleMs: IDLE_MS });
  const { findThreads, findDoubtful, planThreads, readCopies, readThread, parseMime } = thread.functions;
  /** Mails that are read one after another, because one of them has ended the thread and is to be found. */
  const suspects = new Lines();
  let suspectCount = 0;
  let isEnded = false;

  async function tryToParse(source: Buffer, options: ParseOptions): Promise<MessageRecord> {
    const limit = setTimeout(thread.end, PARSE_TIMEOUT_MS);
    try {
      return await parseMime(source, options);
    } finally {
      clearTimeout(limit);
    }
  }

  async function parse(source: Buffer, options: ParseOptions): Promise<MessageRecord> {
    if (suspectCount === 0) {
      try {
        return await tryToParse(source, options);
      } catch (error) {
        if (!hasCode(error, HELPER_ENDED) || isEnded) throw explain(error);
      }
    }
    suspectCount += 1;
    try {
      return await suspects.run('', () => tryToParse(source, options));
    } catch (error) {
      throw hasCode(error, HELPER_ENDED) && !isEnded
        ? new UnreadableMail('It ends its reader')
        : explain(error);
    } finally {
      suspectCount -= 1;
    }
  }
  const reading =
    <Args extends unknown[], Result>(read: (...args: Args) => Promise<Result>) =>
    (...args: Args) =>
      read(...args).catch(error => {
        if (isDamage(error)) onDamage();
        throw error;
      });
  return {
    findThreads: reading(findThreads),
    findDoubtful: reading(findDoubtful),
    planThreads: reading(planThreads),
    readCopies: reading(readCopies),
    readThread: reading(readThread),
    parse,
    end() {
      isEnded = true;
      return thread.end();
    },
  };
}

function startThread(file: string): Worker {
  return new Worker(programFile('services/mail/helper/thread.ts'), { workerData: { file } });
}

const hasCode = (error: unknown, code: string): boolean => (error as NodeJS.ErrnoException).code === code;

/** Errors of the thread arrive with their code alone. */
function explain(error: unknown): unknown {
  return hasCode(error, UnreadableMail.CODE) ? new UnreadableMail((error as Error).message) : error;
}
