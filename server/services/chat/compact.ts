import { t } from '../../i18n/index.ts';
import { compactNow } from '../../runtime/compaction/index.ts';
import { getSnapshot, listActiveEvents, maybeCompact } from '../../runtime/conversation/index.ts';
import type { ConversationScope } from '../../runtime/conversation/types.ts';
import type { LlmCall } from '../../runtime/llm/types.ts';
import { releaseProxy } from '../../runtime/llmProxy/index.ts';
import { Refusal } from '../../shared/refusal.ts';
import { parseAgentMd } from '../../storage/personas/index.ts';
import { contextLimitOf, openModelRoute, resolveLlm } from '../llm/index.ts';
import { isAgentBusy, lineUp, prepareChat } from '../turns/index.ts';

interface CompactRequest {
  /** Summarised in place of the agent's chat with the user. */
  text?: string | null;
  history?: { role: string; content: string }[];
  contextResetAt?: string | null;
  /** Gives the summary up. */
  signal?: AbortSignal;
}

/** Makes a summary on the user's request, for the agent to work from; answers it. */
export function compactChat(agentId: string, request: CompactRequest): Promise<string> {
  const { text, history = [], contextResetAt = null, signal } = request;
  return askOwnModel(agentId, (llm, contextLimit) =>
    text
      ? compactNow({ agentId, history, text, llm, contextLimit, signal })
      : compactPlainNow({ agentId, resetAt: contextResetAt }, { llm, contextLimit, signal }),
  );
}

/** Sums up something that the agent has no part in, and won't remember. */
export function summariseText(agentId: string, text: string): Promise<string> {
  return askOwnModel(agentId, (llm, contextLimit) =>
    compactNow({ agentId, text, llm, contextLimit, persist: false }),
  );
}

async function askOwnModel(
  agentId: string,
  ask: (llm: LlmCall, contextLimit: number) => Promise<string>,
): Promise<string> {
  const agent = parseAgentMd(agentId);
  const model = resolveLlm(agent);
  const { llm, lease } = await openModelRoute(model);
  try {
    return await ask(llm, contextLimitOf(agent, model));
  } finally {
    releaseProxy(lease);
  }
}

interface Call {
  llm: LlmCall;
  contextLimit: number;
  signal?: AbortSignal;
}

/** Refused while the agent works; a message that comes meanwhile waits for the summary. */
function compactPlainNow(scope: ConversationScope, call: Call): Promise<string> {
  const { agentId } = scope;
  if (isAgentBusy(agentId)) {
    throw new Refusal(409, t('chat.compactAgentBusy'), { code: 'AGENT_BUSY' });
  }
  const compaction = summariseChat(scope, call);
  // Its failure belongs to whoever asked for the summary.
  lineUp(agentId, () => compaction.catch(() => {}));
  return compaction;
}

async function summariseChat(scope: ConversationScope, call: Call): Promise<string> {
  prepareChat(scope);
  const known = getSnapshot(scope).activeSegment?.summary;
  const events = listActiveEvents(scope);
  const { summary } = await maybeCompact({ ...call, scope, events, force: true });
  return summary || known || getSnapshot(scope).activeSegment?.summary || '';
}
