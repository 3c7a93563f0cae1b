import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { getCurrentRegistry } from '../../services/llm/modelCatalog.ts';
import { resolveLitellmBin } from '../../shared/gatewayProgram.ts';
import type { ModelCapabilities, ModelRegistry } from '../../shared/records/models.ts';

const REGISTRY_FILE = join('litellm', 'model_prices_and_context_window_backup.json');

/** What the model registry knows of a model's limits; null when it doesn't know the model. */
export function registryModelCaps(
  model: string | undefined,
): { contextLength: number | null; maxTokens: number | null } | null {
  if (!model) return null;
  const registry = getCurrentRegistry();
  const known = lookUp(registry, model) ?? lookUp(registry, model.slice(model.indexOf('/') + 1));
  return known
    ? { contextLength: known.max_input_tokens ?? null, maxTokens: known.max_output_tokens ?? null }
    : null;
}

/** The provider of a model, which the registry lists by exactly this name. */
export function _registryProvider(model: string): string | null {
  const known = lookUp(getCurrentRegistry(), model);
  return known ? providerOf(model, known) : null;
}

export function providerOf(model: string, capabilities: ModelCapabilities): string | null {
  return capabilities.litellm_provider || (model.includes('/') ? model.split('/', 1)[0]! : null);
}

/** The registry that came with the gateway program; null when there is none. */
export function loadBundledRegistry(): ModelRegistry | null {
  try {
    return JSON.parse(readFileSync(findBundledRegistry(), 'utf8'));
  } catch {
    return null;
  }
}

function findBundledRegistry(): string {
  const programFolder = dirname(resolveLitellmBin());
  const packaged = join(programFolder, '_internal', REGISTRY_FILE);
  if (existsSync(packaged)) return packaged;
  const libraries = join(programFolder, '..', 'lib');
  return (
    readdirSync(libraries)
      .map(folder => join(libraries, folder, 'site-packages', REGISTRY_FILE))
      .find(file => existsSync(file)) ?? packaged
  );
}

function lookUp(registry: ModelRegistry, model: string): ModelCapabilities | undefined {
  return Object.hasOwn(registry, model) ? registry[model] : undefined;
}
