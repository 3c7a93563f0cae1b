/*
 * Runs the vector store in a worker thread, so that its synchronous database work doesn't block
 * the thread that calls it. Calls arrive by name through `answerCalls` and go through `run`, which
 * adds the one shared connection, opened at the first call. After a call that leaves deleted words
 * in the index, a timer removes them in short turns; a damaged file is renewed and the call
 * repeated. The parent is told of both by messages.
 */
import { parentPort, workerData } from 'node:worker_threads';
import type { Database } from 'better-sqlite3';
import { answerCalls } from '../../../shared/programs/remote.ts';
import {
  addChunks,
  countByLibrary,
  deleteChunksByEntry,
  deleteChunksByLibrary,
  deleteOrphanChunks,
  deleteOrphanKbChunks,
  deleteOtherChunks,
  entryStates,
  exchangeChunks,
  replaceChunks,
  unreadableEntries,
  updateSourcePath,
  updateSourcePathPrefix,
} from './chunks.ts';
import { forgetWords, hasDeletedWords } from './forgetWords.ts';
import { addMemory, deleteMemories, recallByWords, recallMemories } from './memories.ts';
import { openVectorStore, renewVectorStore } from './open.ts';
import { isDamage } from './renew.ts';
import {
  getAdjacentChunkTexts,
  getEntryVector,
  keywordSearchChunks,
  keywordSearchChunksScoped,
  searchChunks,
  searchChunksScoped,
} from './search.ts';
import { exchangeWaiting, exportChunksByLibrary, exportTextsByLibrary, importChunks } from './transfer.ts';
import {
  chunkEntriesWithPoisonNorm,
  compactChunksVecIfNeeded,
  memoriesNeedingHeal,
  reembedChunkText,
  reembedMemory,
  restampChunkVersion,
  triageEntryForHeal,
} from './upkeep.ts';
import { searchChunksByWords } from './wordSearch.ts';

/**
 * The keys are the names that callers use, and `VectorStore` is derived from them. Each function
 * must take the database first, or its type there becomes `never`.
 */
const operations = {
  addChunks,
  replaceChunks,
  exchangeChunks,
  deleteChunksByEntry,
  deleteChunksByLibrary,
  deleteOrphanChunks,
  deleteOrphanKbChunks,
  deleteOtherChunks,
  updateSourcePath,
  updateSourcePathPrefix,
  countByLibrary,
  entryStates,
  unreadableEntries,
  searchChunks,
  searchChunksScoped,
  getAdjacentChunkTexts,
  keywordSearchChunks,
  keywordSearchChunksScoped,
  searchChunksByWords,
  getEntryVector,
  addMemory,
  recallMemories,
  recallByWords,
  deleteMemories,
  chunkEntriesWithPoisonNorm,
  triageEntryForHeal,
  reembedChunkText,
  restampChunkVersion,
  memoriesNeedingHeal,
  reembedMemory,
  compactChunksVecIfNeeded,
  exportChunksByLibrary,
  exportTextsByLibrary,
  importChunks,
  exchangeWaiting,
  forgetWords,
};

/** The operations as others call them: which database it is they needn't know. */
export type VectorStore = {
  [Name in keyof typeof operations]: (typeof operations)[Name] extends (
    db: Database,
    ...args: infer Args
  ) => infer Result
    ? (...args: Args) => Result
    : never;
};

/**
 * Null before the first call, and again if a renewal fails, so that the next call tries to open
 * the file anew.
 */
let opened: Database | null = null;

type Operation = (db: Database, ...args: never[]) => unknown;

/** Many things are often deleted one after another. */
const FORGET_AFTER_MS = 5000;
/** Others who call have their turn in between. */
const FORGET_FOR_MS = 20;
/**
 * Set while a turn is planned, which keeps `run` from planning a second one.
 */
let forgetting: NodeJS.Timeout | undefined;

function forgetLater(): void {
  parentPort!.postMessage({ isForgetting: true });
  forgetting = setTimeout(function forget() {
    forgetting = undefined;
    // Without an open database there is nothing to work on, which counts as done and ends the
    // turns.
    const isDone = !opened || forgetWords(opened, FORGET_FOR_MS);
    if (isDone) parentPort!.postMessage({ isForgetting: false });
    else forgetting = setTimeout(forget);
  }, FORGET_AFTER_MS);
}

/** Some damage shows only when somebody comes to it. */
function run(operation: Operation, args: never[]): unknown {
  opened ??= openVectorStore(workerData.file);
  try {
    const result = operation(opened, ...args);
    if (!forgetting && hasDeletedWords(opened)) forgetLater();
    return result;
  } catch (error) {
    if (!isDamage(error)) throw error;
    opened.close();
    // Cleared before the renewal, which may throw: a closed connection must not stay behind for
    // later calls.
    opened = null;
    opened = renewVectorStore(workerData.file);
    parentPort!.postMessage({ isRenewed: true });
    // Stands outside the `try`, so a second failure goes to the caller and can't lead to endless
    // renewals.
    return operation(opened, ...args);
  }
}

answerCalls(
  Object.fromEntries(
    Object.entries(operations).map(([name, operation]) => [
      name,
      (...args: never[]) => run(operation as Operation, args),
    ]),
  ),
);
