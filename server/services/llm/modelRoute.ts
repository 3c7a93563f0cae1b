import { broadcast } from '../../events/sse.ts';
import type { LlmCall } from '../../runtime/llm/types.ts';
import {
  ensureProxy,
  type GatewayLease,
  modelString,
  registryModelCaps,
  releaseProxy,
  viaDirect,
  viaProxy,
} from '../../runtime/llmProxy/index.ts';
import { DEFAULT_CONTEXT_LIMIT } from '../../runtime/window/tokens.ts';
import type { LlmEntry } from '../../shared/records/models.ts';
import type { AgentPersona } from '../../shared/records/runtime.ts';
import { Refusal } from '../../shared/refusal.ts';
import { loadModels } from '../../storage/models/index.ts';
import { parseAgentMd } from '../../storage/personas/index.ts';

const DEGRADED_NOTICE_MS = 5 * 60_000;

/** The agent's own model, else the active one, else the first. */
export function resolveLlm(agent: AgentPersona | null): LlmEntry {
  const { llms = [], activeLlmId } = loadModels();
  const named = (id: unknown) => llms.find(entry => id && entry.id === id);
  const entry = named(agent?.llmId) ?? named(activeLlmId) ?? llms[0];
  if (!entry) throw new Refusal(500, '未配置大模型，请先在设置中添加模型', { code: 'NO_MODEL' });
  return entry;
}

/** The size of the window in tokens that an agent's turns may fill. */
function resolveContextLimit(agentId: string): number {
  const agent = parseAgentMd(agentId);
  return contextLimitOf(agent, resolveLlm(agent));
}

/** The same for plans ahead of a turn: an agent that can't work yet is told so when it is to. */
export function windowOf(agentId: string): number {
  try {
    return resolveContextLimit(agentId);
  } catch {
    return DEFAULT_CONTEXT_LIMIT;
  }
}

export function contextLimitOf(agent: AgentPersona | null, entry: LlmEntry): number {
  const ofModel = entry.contextLength || registryModelCaps(entry.model)?.contextLength;
  const own = Number(agent?.contextLength);
  // A mistyped one would leave no room for any message.
  return Number.isInteger(own) && own > 0 ? own : ofModel || DEFAULT_CONTEXT_LIMIT;
}

/** How many tools one request may offer the model; some vendors refuse more for good. */
export function maxToolsOf(entry: LlmEntry): number {
  const isCounted = /^(azure|deepseek|groq)\//.test(modelString(entry));
  const isOpenAi =
    modelString(entry).startsWith('openai/') && /^$|\/\/api\.openai\.com/.test(entry.baseUrl ?? '');
  return isCounted || isOpenAi ? 128 : Number.POSITIVE_INFINITY;
}

/** How a model is reached; the lease, when there is one, must be given back. */
export interface ModelRoute {
  llm: LlmCall;
  lease: GatewayLease | null;
}

/** Through the gateway, which speaks every provider's format, or else straight to the provider. */
export async function openModelRoute(entry: LlmEntry): Promise<ModelRoute> {
  let lease: GatewayLease | null = null;
  try {
    lease = await ensureProxy();
    return { llm: viaProxy(entry, lease), lease };
  } catch (error) {
    releaseProxy(lease);
    // An official model that is withdrawn can't be called in any way, whatever the gateway does.
    const llm = viaDirect(entry);
    console.warn('[NodeRuntimeChat] No model gateway, models are called directly:', (error as Error).message);
    announceDegraded(entry.model);
    return { llm, lease: null };
  }
}

let lastAnnounced = Number.NEGATIVE_INFINITY;

function announceDegraded(model: string): void {
  if (performance.now() - lastAnnounced < DEGRADED_NOTICE_MS) return;
  lastAnnounced = performance.now();
  broadcast('llm_proxy_degraded', { model });
}
