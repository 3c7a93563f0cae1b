import { t } from '../../i18n/index.ts';
import type { SearchTemplate } from '../../shared/records/runtime.ts';

/** The kinds of search source that the user can choose from. */
export const searchTemplates = (): SearchTemplate[] => [
  { provider: 'searxng', name: 'SearXNG', fixedUrl: null, needsKey: false },
  { provider: 'tavily', name: 'Tavily', fixedUrl: 'https://api.tavily.com/search', needsKey: true },
  {
    provider: 'brave',
    name: 'Brave',
    fixedUrl: 'https://api.search.brave.com/res/v1/web/search',
    needsKey: true,
  },
  {
    provider: 'bing',
    name: 'Bing',
    fixedUrl: 'https://api.bing.microsoft.com/v7.0/search',
    needsKey: true,
  },
  {
    provider: 'google_cse',
    name: 'Google CSE',
    fixedUrl: 'https://www.googleapis.com/customsearch/v1',
    needsKey: true,
  },
  { provider: 'custom', name: t('api.customEndpoint'), fixedUrl: null, needsKey: false },
];
