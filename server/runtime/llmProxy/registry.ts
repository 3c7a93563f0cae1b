import type { ModelCapabilities, ModelRegistry } from '../../shared/records/models.ts';
import { getCurrentRegistry } from '../../storage/models/index.ts';

/** What the model registry knows of a model's limits; null when it doesn't know the model. */
export function registryModelCaps(
  model: string | undefined,
): { contextLength: number | null; maxTokens: number | null } | null {
  if (!model) return null;
  // An aggregator's models have two prefixes.
  const [, afterFirst] = /\/(.*)/s.exec(model) ?? [];
  const known = lookUp(getCurrentRegistry(), model);
  if (!known) return registryModelCaps(afterFirst);
  return { contextLength: known.max_input_tokens ?? null, maxTokens: known.max_output_tokens ?? null };
}

/** The provider of a model, which the registry lists by exactly this name. */
export function _registryProvider(model: string): string | null {
  const known = lookUp(getCurrentRegistry(), model);
  return known ? providerOf(model, known) : null;
}

function providerOf(model: string, capabilities: ModelCapabilities): string | null {
  return capabilities.litellm_provider || (model.includes('/') ? model.split('/', 1)[0]! : null);
}

function lookUp(registry: ModelRegistry, model: string): ModelCapabilities | undefined {
  return Object.hasOwn(registry, model) ? registry[model] : undefined;
}
