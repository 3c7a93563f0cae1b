/*
 * Turns a search source from the settings and a query into a request ready to send. What the
 * source sets itself comes before the preset of its provider, which comes before general defaults.
 * Settings that can't be parsed or make no valid request throw, and the caller has to word that
 * error.
 */
import type { SearchProvider, SearchSource } from '../../../shared/records/runtime.ts';
import { searchTemplates } from '../../../storage/settings/index.ts';

interface Preset {
  method?: string;
  /** Follows the provider's own address. */
  query?: string;
  authType?: string;
  authKey?: string;
}

const PRESETS: Record<SearchProvider, Preset> = {
  searxng: {},
  tavily: { method: 'POST', authType: 'bearer_header' },
  brave: { query: '?q={query}', authType: 'header', authKey: 'X-Subscription-Token' },
  bing: { query: '?q={query}', authType: 'header', authKey: 'Ocp-Apim-Subscription-Key' },
  google_cse: { query: '?q={query}', authType: 'api_key_query', authKey: 'key' },
  custom: {},
};

const DEFAULT_BODY = '{"query": "{query}"}';

/** What is sent to a source; fails when its settings make no request. */
export function buildSearchRequest(source: SearchSource, query: string): Request {
  const preset = PRESETS[source.provider] ?? PRESETS.custom;
  const method = (source.method || preset.method || 'GET').toUpperCase();
  const authType = source.authType || preset.authType || 'none';
  const authKey = source.authKey || preset.authKey || '';
  // An empty string counts as unset here and above, hence || and not ??.
  const credential = source.authValue || source.apiKey || '';

  const ownAddress = searchTemplates().find(({ provider }) => provider === source.provider)?.fixedUrl;
  // The preset's query part joins only a fixed address; an address from the source must hold
  // {query} itself.
  const template = ownAddress ? ownAddress + (preset.query ?? '') : (source.url ?? '');
  let address = template.replace('{query}', () => encodeURIComponent(query));
  const addParameter = (key: string, value: string) => {
    // After '?q=cats' a key is added with '&'; on an address without a query it would start with
    // '?'.
    address += `${address.includes('?') ? '&' : '?'}${key}=${encodeURIComponent(value)}`;
  };

  const headers = new Headers({ Accept: 'application/json' });
  for (const [name, value] of Object.entries(readHeaders(source))) headers.set(name, String(value));
  // Set after the source's own headers, so the credential replaces one of the same name.
  if (authType === 'bearer_header' && credential) headers.set('Authorization', `Bearer ${credential}`);
  if (authType === 'header' && authKey && credential) headers.set(authKey, credential);

  if (method === 'GET') {
    if (authType === 'api_key_query' && authKey && credential) addParameter(authKey, credential);
    if (source.cx) addParameter('cx', source.cx);
    return new Request(address, { headers });
  }
  headers.set('Content-Type', 'application/json');
  // The template brings the quotes, so only the escaped inside goes in: say "hi" becomes say
  // \"hi\". A replacer function keeps a '$&' in the query literal.
  let body = (source.bodyTemplate || DEFAULT_BODY).replace('{query}', () =>
    JSON.stringify(query).slice(1, -1),
  );
  if (authType === 'api_key_body' && authKey) {
    // Parsed and rebuilt so that the key is escaped properly; a template that isn't JSON throws
    // here.
    body = JSON.stringify({ ...JSON.parse(body), [authKey]: credential });
  }
  return new Request(address, { method, headers, body });
}

function readHeaders({ headers }: SearchSource): Record<string, unknown> {
  return headers ? JSON.parse(headers) : {};
}
