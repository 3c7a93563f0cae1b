import { askModel, wholeAnswer } from '../../runtime/llm/index.ts';
import type { WireMessage } from '../../runtime/llm/types.ts';
import { releaseProxy } from '../../runtime/llmProxy/index.ts';
import { parseAgentMd } from '../../storage/personas/index.ts';
import { openModelRoute, resolveLlm } from './modelRoute.ts';

interface Options {
  /** Whose model is asked; the active one when there is no such agent. */
  agentId?: string;
  /** What the model is to be and to heed. */
  system?: string;
  signal?: AbortSignal;
  timeLimitMs?: number;
}

/**
 * Asks a model a question and answers its text, for work that nobody watches: faults that pass are waited out.
 * Throws when there is no answer in the end; the error tells its HTTP status and code.
 */
export async function askText(
  question: string,
  { agentId, system, signal, timeLimitMs = 300_000 }: Options = {},
): Promise<string> {
  const { llm, lease } = await openModelRoute(resolveLlm(agentId ? parseAgentMd(agentId) : null));
  const messages: WireMessage[] = [{ role: 'user', content: question }];
  if (system) messages.unshift({ role: 'system', content: system });
  try {
    const asked = await askModel({ ...llm, messages, signal }, { retries: {}, watch: {}, timeLimitMs });
    const text = wholeAnswer(asked).text.trim();
    if (!text) throw new Error('The model answered nothing');
    return text;
  } finally {
    releaseProxy(lease);
  }
}
