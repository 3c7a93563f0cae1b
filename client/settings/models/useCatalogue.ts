import { shallowRef } from 'vue';
import { api } from '../../shared/api/index.ts';
import type { Catalogue } from './catalogue.ts';

const catalogue = shallowRef<Catalogue>({ models: [], presets: [] });

/** Vendors and models to choose from; empty until the first successful read, which only costs the user some typing. */
export function useCatalogue() {
  return { catalogue, readCatalogue };
}

async function readCatalogue(): Promise<void> {
  try {
    const { models = [], presets = [] } = await api.getLlmRegistry();
    catalogue.value = { models, presets };
  } catch (error) {
    console.warn('[Settings] llm-registry 加载失败:', (error as Error).message);
  }
}
