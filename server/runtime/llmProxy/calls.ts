/*
 * Turns a stored model entry into the settings of one call, by either of two routes. Through the
 * gateway, the call names the model by its entry id, under which the gateway's configuration lists
 * it, and uses the address and key of the lease. Directly, it uses the vendor's address, key and
 * model name. Both routes refuse an unusable official model with a 403 before they build anything,
 * and both take their answer options from one place.
 */
import type { LlmEntry } from '../../shared/records/models.ts';
import { Refusal } from '../../shared/refusal.ts';
import type { LlmCall, OfficialContext } from '../llm/types.ts';
import { _deepSeekNativeThinking, _deepSeekOpenAIThinking } from './deepSeekThinking.ts';
import type { GatewayLease } from './leases.ts';
import { entryBaseUrl, modelString } from './modelString.ts';
import { officialContext, vendorKey } from './officialModels.ts';
import { registryModelCaps } from './registry.ts';
import { findVendor } from './vendors.ts';

const DEFAULT_MAX_TOKENS = 64_000;

/** How a model is called through the gateway, which knows its address, key and headers. */
export function viaProxy(entry: LlmEntry, lease: GatewayLease): LlmCall {
  let official: OfficialContext | null = null;
  if (entry.officialChannel) {
    // Looked up in the lease and not in the stored files, so the check fits the models with which
    // this very gateway was started.
    official = lease.officialContexts.get(entry.id) ?? null;
    if (!official || official.blocked) {
      throw new Refusal(403, '官方模型不在当前 proxy 租约中或已撤下', {
        code: 'official_model_not_in_lease',
      });
    }
  }
  return {
    baseUrl: `${lease.baseUrl}/v1`,
    vendorUrl: entryBaseUrl(entry),
    apiKey: lease.apiKey,
    model: entry.id,
    official,
    ...answerOptions(entry),
    thinking: _deepSeekNativeThinking(entry, modelString(entry)),
  };
}

/** How a model is called at its vendor when the gateway can't be started; the vendor must speak the protocol. */
export function viaDirect(entry: LlmEntry): LlmCall {
  const key = entry.officialBlocked ? null : vendorKey(entry);
  // Only null refuses the call; an empty key goes on.
  if (key === null) {
    const code = entry.officialBlocked ? 'official_model_withdrawn' : 'official_key_unavailable';
    throw new Refusal(403, '官方模型已撤下或官方 Key 不可用', { code });
  }
  const model = modelString(entry);
  const vendor = findVendor(model, entryBaseUrl(entry));
  return {
    baseUrl: vendor?.baseUrl ?? '',
    apiKey: key,
    model: vendor?.model ?? entry.model,
    official: entry.officialChannel ? officialContext(entry) : null,
    ...answerOptions(entry),
    thinking: _deepSeekNativeThinking(entry, model) ?? _deepSeekOpenAIThinking(entry, model),
    defaultHeaders: entry.defaultHeaders,
  };
}

/**
 * The token limit of the entry wins, then that of the registry, then the default: with neither of
 * the first two, it is 64000.
 */
function answerOptions(entry: LlmEntry) {
  return {
    temperature: entry.temperature,
    reasoningEffort: entry.reasoningEffort ?? null,
    maxTokens: entry.maxTokens ?? registryModelCaps(entry.model)?.maxTokens ?? DEFAULT_MAX_TOKENS,
  };
}
