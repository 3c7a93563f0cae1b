import { shallowRef } from 'vue';
import type { SearchTemplate } from '../../../server/shared/records/runtime.ts';
import { api } from '../../shared/api/index.ts';

const templates = shallowRef<SearchTemplate[]>([]);

/** The search providers to choose from; empty until the first successful read. */
export function useTemplates() {
  return { templates, readTemplates };
}

async function readTemplates(): Promise<void> {
  try {
    templates.value = (await api.getSearchTemplates()).templates ?? [];
  } catch (error) {
    console.error('[Settings] Failed to fetch search templates:', error);
  }
}
