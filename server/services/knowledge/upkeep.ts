import { setTimeout as sleep } from 'node:timers/promises';
import { endEmbeddings } from '../../runtime/embeddings/index.ts';
import { backfillKbIndex, forgetDeletedDocs } from './documents/index.ts';
import { endRuns, healLibraryVectors, migrateLegacyVectors } from './libraries/index.ts';
import { forgetDeletedAgents, healMemories } from './memory.ts';
import { closeVectorStore, vectorStore, watchDamage } from './store/index.ts';

/** The page has its start to itself. */
const DELAY_MS = 10_000;

/** What is brought up to date after each start, one after another, and how its failure is logged. */
const STEPS: [(signal: AbortSignal) => Promise<unknown>, string][] = [
  [migrateLegacyVectors, '[LibraryEngine] 旧向量迁移失败:'],
  [healLibraryVectors, '[LibraryEngine] 向量自愈失败:'],
  [forgetDeletedDocs, '[LibraryEngine] kb 孤儿清扫失败:'],
  [() => vectorStore.compactChunksVecIfNeeded(), '[VectorStore] 空洞压实失败:'],
  [healMemories, '[Memory] 记忆自愈失败:'],
  [backfillKbIndex, '[KbEngine] 存量补索引失败:'],
];

/** Heals the index in the background; answers what ends it and all that works for it. */
export function startKnowledge(): () => Promise<unknown> {
  const ending = new AbortController();
  const stopListening = forgetDeletedAgents();
  let healing = heal(ending.signal);
  watchDamage(() => {
    healing = healing.then(() => heal(ending.signal));
  });
  return () => {
    ending.abort();
    stopListening();
    endRuns(new Error('The backend is closing'));
    return Promise.all([endEmbeddings(), closeVectorStore()]);
  };
}

async function heal(signal: AbortSignal): Promise<void> {
  await sleep(DELAY_MS, null, { signal }).catch(() => {});
  for (const [step, failure] of STEPS) {
    if (signal.aborted) return;
    await step(signal).catch(error => signal.aborted || console.warn(failure, (error as Error).message));
  }
}
