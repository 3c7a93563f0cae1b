/*
 * Tries out one configured model with a tiny question and stores whether it failed. The call goes
 * through the gateway alone, so a gateway that won't start fails the test too. Errors from the
 * gateway or the model become part of the result and aren't thrown.
 */
import { streamChat } from '../../../runtime/llm/index.ts';
import { ensureProxy, releaseProxy, viaProxy } from '../../../runtime/llmProxy/index.ts';
import type { LlmEntry, ModelTestResult } from '../../../shared/records/models.ts';
import { loadModels } from './modelsFile.ts';
import { recordTestResult } from './testState.ts';

const QUESTION = 'Say "OK" and nothing else.';

/** Asks a model for a word over the gateway, the road of real chats; without an id the active model is asked. */
export async function testLLM({ id }: { id?: unknown } = {}): Promise<ModelTestResult> {
  const { llms = [], activeLlmId, llm } = loadModels();
  const find = (wanted: unknown) => llms.find(entry => entry.id === wanted);
  const entry = find(id) ?? find(activeLlmId) ?? llms[0] ?? (llm as LlmEntry | undefined);
  if (!entry) return { success: false, error: 'No model configured.' };

  const result = await ask(entry);
  // Results are kept by id, so an entry without one is tested but leaves no record.
  if (entry.id) {
    recordTestResult(entry.id, !result.success);
    console.log(`[Config] 测试模型并落盘: ${entry.id}（${result.success ? '成功' : '失败'}）`);
  }
  return { ...result, lastTestFailed: !result.success };
}

async function ask(entry: LlmEntry): Promise<ModelTestResult> {
  // Declared outside the try, so that a failure midway still returns the text received so far.
  let response = '';
  try {
    // Outside the inner try: when this throws there is no lease to give back.
    const lease = await ensureProxy();
    try {
      const request = { ...viaProxy(entry, lease), messages: [{ role: 'user' as const, content: QUESTION }] };
      for await (const chunk of streamChat(request)) if (chunk.type === 'content') response += chunk.text;
    } finally {
      releaseProxy(lease);
    }
    return { success: true, response };
  } catch (error) {
    return { success: false, response, error: (error as Error).message };
  }
}
