import type { SearchSource } from '../../../server/shared/records/runtime.ts';

/** A search source as the dialog edits it. */
export interface SourceForm
  extends Required<Pick<SearchSource, 'name' | 'provider' | 'url' | 'apiKey' | 'cx'>> {
  /** The stored key is taken away. */
  dropsKey: boolean;
}

/** A stored key never comes back to the page, so its field starts empty. */
export function formOf(source?: SearchSource): SourceForm {
  return {
    name: source?.name ?? '',
    provider: source?.provider || 'custom',
    url: source?.url ?? '',
    apiKey: '',
    cx: source?.cx ?? '',
    dropsKey: false,
  };
}

/** A key belongs to one provider. */
export const keepsKey = ({ provider }: SourceForm, source?: SearchSource): boolean =>
  Boolean(source?.apiKey) && source?.provider === provider;

export function finishSource({ dropsKey, ...form }: SourceForm, source?: SearchSource): SearchSource {
  const stored = keepsKey({ dropsKey, ...form }, source) && !dropsKey ? source!.apiKey! : '';
  return {
    enabled: true,
    ...source,
    ...form,
    id: source?.id || `source-${Date.now()}`,
    apiKey: form.apiKey.trim() || stored,
  };
}
