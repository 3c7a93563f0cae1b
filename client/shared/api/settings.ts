/*
 * Reads and changes the workbench's settings, with one call of `request` for each function.
 * Answers are not cached, so what a page shows after a change has to come from the answer or from
 * another read. Adapter names in a path go through `url`, while the calls that take a `type` send
 * it in the body.
 */
import type {
  AccentColor,
  AdapterEntry,
  AppConfig,
  LocaleSetting,
  MenuFacts,
  Theme,
} from '../../../server/shared/records/config.ts';
import type { OfficialChannelStatus } from '../../../server/shared/records/officialChannel.ts';
import { type Answer, request, url } from './request.ts';

/**
 * `iconUrl` may be missing or null, and a reader has to handle both.
 */
export interface Branding {
  title?: string;
  iconUrl?: string | null;
}

interface ChannelAnswer {
  token: OfficialChannelStatus;
}

/** Settings of the workbench, its adapters and its brand. */
export const settingsApi = {
  getConfig: () => request<AppConfig>('GET', '/api/config'),
  // `JSON.stringify` drops members that are undefined, so just the settings that were chosen reach
  // the backend.
  chooseSettings: (choice: {
    theme?: Theme;
    accentColor?: AccentColor;
    features?: Record<string, boolean>;
  }) => request('PATCH', '/api/config', choice),
  getMenuFacts: () => request<MenuFacts>('GET', '/api/config/menu'),
  getLlmRegistry: () => request('GET', '/api/llm-registry'),
  getAdapters: () => request<{ adapters?: AdapterEntry[] }>('GET', '/api/config/adapters'),
  saveAdapters: (adapters: AdapterEntry[]) => request('POST', '/api/config/adapters', { adapters }),
  saveLocale: (locale: LocaleSetting) => request('POST', '/api/config/locale', { locale }),
  dismissSetupGuide: () => request('POST', '/api/config/setup-never-show', { neverShow: true }),
  getSetupNeverShow: () => request<{ setupNeverShow?: boolean }>('GET', '/api/config/setup-never-show'),
  // `address` travels as the member `url`.
  testAdapter: (type: string, address: string, token: string): Promise<Answer> =>
    request('POST', '/api/adapter/test', { type, url: address, token }),
  connectAdapter: (name: string) => request('POST', url`/api/adapter/${name}/connect`),
  disconnectAdapter: (name: string) => request('POST', url`/api/adapter/${name}/disconnect`),
  resetCredentials: (type: string) => request('POST', '/api/adapter/reset-credentials', { type }),
  getTokenStatus: () => request<ChannelAnswer>('GET', '/api/token/status'),
  // The empty object makes the body `{}`; `connectAdapter`, by contrast, sends none.
  syncToken: () => request<ChannelAnswer>('POST', '/api/token/sync', {}),
  bindTokenKey: (apiKey: string) => request<ChannelAnswer>('POST', '/api/token/bind', { api_key: apiKey }),
  getBranding: () => request<Branding>('GET', '/api/branding'),
};
