/*
 * Turns the raw registry, an object keyed by model name, into a flat list in the same order.
 * Entries that aren't for chat or have no provider are dropped; the others get null or false where
 * the registry says nothing. What a model can do in reasoning is worked out apart and spread into
 * its record.
 */
import type {
  CatalogModel,
  ModelCapabilities,
  ModelRegistry,
  ReasoningEffort,
} from '../../shared/records/models.ts';

/** The registry's chat models in the form in which the settings screen offers them. */
export function catalogModels(registry: ModelRegistry): CatalogModel[] {
  const models: CatalogModel[] = [];
  for (const [model, entry] of Object.entries(registry)) {
    // "mistral/x" without a provider of its own yields "mistral"; a name without a slash yields an
    // empty text and is dropped below.
    const provider = entry.litellm_provider || (model.includes('/') ? model.split('/')[0] : '');
    // An entry that states no mode counts as a chat model.
    if ((entry.mode && entry.mode !== 'chat') || !provider) continue;
    models.push({
      model,
      provider,
      contextLength: entry.max_input_tokens ?? null,
      maxTokens: entry.max_output_tokens ?? null,
      vision: Boolean(entry.supports_vision),
      reasoning: Boolean(entry.supports_reasoning),
      tools: Boolean(entry.supports_function_calling || entry.supports_tool_choice),
      ...reasoningCapabilities(entry, provider),
    });
  }
  return models;
}

function reasoningCapabilities(
  entry: ModelCapabilities,
  provider: string,
): Pick<CatalogModel, 'reasoningStyle' | 'reasoningEfforts' | 'supportsNone'> {
  if (!entry.supports_reasoning) {
    return { reasoningStyle: 'unsupported', reasoningEfforts: [], supportsNone: false };
  }
  // This vendor has a thinking flag of its own in place of levels.
  if (provider === 'deepseek') return { reasoningStyle: 'toggle', reasoningEfforts: [], supportsNone: false };
  // "low" is offered unless it is denied, while "minimal", "xhigh" and "max" need an explicit
  // true. An entry with no flags at all thus gets low, medium and high. The order here is the
  // order in the result.
  const efforts: [ReasoningEffort, boolean][] = [
    ['minimal', entry.supports_minimal_reasoning_effort === true],
    ['low', entry.supports_low_reasoning_effort !== false],
    ['medium', true],
    ['high', true],
    ['xhigh', entry.supports_xhigh_reasoning_effort === true],
    ['max', entry.supports_max_reasoning_effort === true],
  ];
  return {
    reasoningStyle: 'effort',
    reasoningEfforts: efforts.filter(([, offered]) => offered).map(([effort]) => effort),
    supportsNone: entry.supports_none_reasoning_effort === true,
  };
}
