/*
 * Puts one fixed question to a configured model and stores whether it answered. testLLM chooses
 * the entry and records the outcome; ask holds a lease on the gateway for the one request and
 * turns what is thrown on the way into a failed result, so that a failure is recorded too.
 */
import { askModel, explainTest } from '../../runtime/llm/index.ts';
import { ensureProxy, releaseProxy, viaProxy } from '../../runtime/llmProxy/index.ts';
import type { LlmEntry, ModelTestResult } from '../../shared/records/models.ts';
import { loadModels, recordTestResult } from '../../storage/models/index.ts';

const QUESTION = 'Say "OK" and nothing else.';
const TIME_LIMIT_MS = 120_000;

/** Asks a model for a word over the gateway, the road of real chats; without an id the active model is asked. */
export async function testLLM(
  { id }: { id?: unknown } = {},
  timeLimitMs = TIME_LIMIT_MS,
): Promise<ModelTestResult> {
  const { llms = [], activeLlmId, llm } = loadModels();
  const find = (wanted: unknown) => llms.find(entry => entry.id === wanted);
  // An id that matches no entry isn't refused: the active model is taken, then the first in the
  // list, then the single entry under llm.
  const entry = find(id) ?? find(activeLlmId) ?? llms[0] ?? (llm as LlmEntry | undefined);
  if (!entry) return { success: false, error: 'No model configured.' };

  const result = await ask(entry, timeLimitMs);
  // Without an id there is no entry to record the result for.
  if (entry.id) {
    recordTestResult(entry.id, !result.success);
    console.log(`[Config] 测试模型并落盘: ${entry.id}（${result.success ? '成功' : '失败'}）`);
  }
  return { ...result, lastTestFailed: !result.success };
}

async function ask(entry: LlmEntry, timeLimitMs: number): Promise<ModelTestResult> {
  const messages = [{ role: 'user' as const, content: QUESTION }];
  try {
    const lease = await ensureProxy();
    try {
      const asked = await askModel({ ...viaProxy(entry, lease), messages }, { timeLimitMs });
      const { text: response } = asked.answer;
      return asked.type === 'answered'
        ? { success: true, response }
        : { success: false, response, error: explainTest(asked.error) };
    } finally {
      // Runs after an error as well; if ensureProxy itself fails, there is no lease to give back.
      releaseProxy(lease);
    }
  } catch (error) {
    return { success: false, response: '', error: (error as Error).message };
  }
}
