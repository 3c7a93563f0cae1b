import type { CatalogAnswer, CatalogModel, LlmEntry } from '../../../server/shared/records/models.ts';

export type Catalogue = Pick<CatalogAnswer, 'models' | 'presets'>;

export interface VendorOption {
  /** `curated:` or `registry:` and a name. */
  value: string;
  label: string;
}

/** A model to choose, with the values that pre-fill the form. */
export interface ModelOption extends CatalogModel {
  /** The model's name without a provider prefix. */
  name: string;
  baseUrl: string;
}

/** Where a vendor's models answer, and in which format. */
export interface Endpoint {
  provider: string;
  baseUrl: string;
  /** Under which provider the catalogue lists the models, when they are reached in another way than theirs. */
  registryProvider?: string;
}

/** The vendor whose model is described by hand. */
export const CUSTOM_VENDOR = 'custom';

const NOT_FOR_CHAT = /image|tts|audio|live|robotics|embedding|imagen|lyria|computer-use|exp-|gemma/i;

/** How vendors with a Chinese name call themselves elsewhere. */
const LATIN_NAMES: Record<string, string> = {
  阿里百炼: 'Alibaba',
  智谱: 'Zhipu',
  豆包: 'Doubao',
  火山引擎: 'Volcengine',
};
export const inLatin = (vendor: string): string =>
  vendor.replace(/\p{sc=Han}+/gu, name => LATIN_NAMES[name] ?? name);

export function listVendors({ models, presets }: Catalogue): Record<'featured' | 'others', VendorOption[]> {
  const covered = new Set(presets.map(preset => preset.registryProvider));
  const others = new Set(models.map(model => model.provider).filter(provider => !covered.has(provider)));
  return {
    featured: presets.map(({ vendor }) => ({ value: `curated:${vendor}`, label: vendor })),
    others: [...others].sort().map(provider => ({ value: `registry:${provider}`, label: provider })),
  };
}

/** How a vendor of `listVendors` is reached; nothing for a vendor described by hand. */
export function endpointOf({ presets }: Catalogue, vendor: string): Endpoint | undefined {
  const colon = vendor.indexOf(':');
  const kind = vendor.slice(0, colon);
  const name = vendor.slice(colon + 1);
  if (kind === 'registry') return { provider: name, baseUrl: '' };
  return kind === 'curated' ? presets.find(preset => preset.vendor === name) : undefined;
}

/** The models offered for a vendor of `listVendors`. */
export function listModels(catalogue: Catalogue, vendor: string): ModelOption[] {
  const endpoint = endpointOf(catalogue, vendor);
  if (!endpoint) return [];
  const { provider, baseUrl, registryProvider } = endpoint;
  if (!registryProvider) return modelsOf(catalogue, provider);
  return modelsOf(catalogue, registryProvider).map(option => ({
    ...option,
    model: option.name,
    provider,
    baseUrl,
  }));
}

function modelsOf({ models }: Catalogue, provider: string): ModelOption[] {
  const seen = new Set<string>();
  return models
    .filter(model => model.provider === provider)
    .map(model => ({ ...model, name: withoutPrefix(model.model), baseUrl: '' }))
    .filter(({ name }) => {
      const known = seen.has(name.toLowerCase());
      seen.add(name.toLowerCase());
      return !known && !NOT_FOR_CHAT.test(name);
    });
}

/** What the catalogue knows of an entry: only when its endpoint is one that the catalogue describes. */
export function findInCatalogue(
  { models, presets }: Catalogue,
  entry: Pick<LlmEntry, 'model' | 'provider' | 'baseUrl'>,
): CatalogModel | undefined {
  const { model } = entry;
  if (!model) return undefined;
  if (model.includes('/')) return models.find(item => item.model === model);

  let provider = entry.provider || 'openai';
  const baseUrl = trimAddress(entry.baseUrl);
  if (baseUrl) {
    const preset = presets.find(
      item => (item.provider || 'openai') === provider && trimAddress(item.baseUrl) === baseUrl,
    );
    if (!preset) return undefined;
    provider = preset.registryProvider || provider;
  }
  // Some vendors' models stand in the catalogue without a prefix.
  return (
    models.find(item => item.model === `${provider}/${model}`) ??
    models.find(item => item.model === model && item.provider === provider)
  );
}

function withoutPrefix(model: string): string {
  return model.slice(model.indexOf('/') + 1);
}

function trimAddress(address = ''): string {
  return address.trim().replace(/\/+$/, '');
}
