import type { SearchSource } from '../../../server/shared/records/runtime.ts';
import { MASK } from '../../../server/shared/rules/mask.ts';

/** A search source as the dialog edits it. */
export type SourceForm = Required<
  Pick<SearchSource, 'id' | 'name' | 'provider' | 'url' | 'apiKey' | 'enabled' | 'cx'>
>;

/** A stored key never comes back to the page, so its field starts empty. */
export function formOf(source?: SearchSource): SourceForm {
  return {
    id: source?.id ?? '',
    name: source?.name ?? '',
    provider: source?.provider || 'custom',
    url: source?.url ?? '',
    apiKey: isKeyStored(source) ? '' : (source?.apiKey ?? ''),
    enabled: source?.enabled !== false,
    cx: source?.cx ?? '',
  };
}

export function isKeyStored(source?: SearchSource): boolean {
  return source?.apiKey === MASK;
}

export function finishSource({ url, apiKey, cx, ...form }: SourceForm): SearchSource {
  return {
    ...form,
    id: form.id || `source-${Date.now()}`,
    ...(url.trim() && { url }),
    ...(apiKey.trim() && { apiKey }),
    ...(cx.trim() && { cx }),
  };
}
