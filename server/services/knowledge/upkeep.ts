import { setTimeout as sleep } from 'node:timers/promises';
import { endEmbeddings } from '../../runtime/embeddings/index.ts';
import { backfillKbIndex } from './documents/index.ts';
import { forgetDeletedAgents, healMemories } from './memory.ts';
import { closeVectorStore, vectorStore } from './store/index.ts';

/** The page has its start to itself. */
const DELAY_MS = 10_000;

/** What is brought up to date after each start, one after another, and how its failure is logged. */
const STEPS: [() => Promise<unknown>, string][] = [
  [() => vectorStore.compactChunksVecIfNeeded(), '[VectorStore] 空洞压实失败:'],
  [healMemories, '[Memory] 记忆自愈失败:'],
  [backfillKbIndex, '[KbEngine] 存量补索引失败:'],
];

/** Heals the index in the background; answers what ends it and all that works for it. */
export function startKnowledge(): () => Promise<unknown> {
  const ending = new AbortController();
  const stopListening = forgetDeletedAgents();
  void heal(ending.signal);
  return () => {
    ending.abort();
    stopListening();
    return Promise.all([endEmbeddings(), closeVectorStore()]);
  };
}

async function heal(signal: AbortSignal): Promise<void> {
  await sleep(DELAY_MS, null, { signal }).catch(() => {});
  for (const [step, failure] of STEPS) {
    if (signal.aborted) return;
    await step().catch(error => signal.aborted || console.warn(failure, (error as Error).message));
  }
}
