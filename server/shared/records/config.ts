/** An agent runtime that the workbench talks through. */
export interface AdapterEntry {
  id?: string;
  type: string;
  name: string;
  enabled?: boolean;
  url?: string;
  token?: string;
  port?: number;
}

export type Theme = 'light' | 'dark' | 'system';
export type AccentColor = 'indigo' | 'blue' | 'teal' | 'green' | 'purple' | 'rose' | 'orange';
export type Locale = 'zh-CN' | 'en-US';
export type LocaleSetting = 'system' | Locale;
export type PermissionMode = 'allow' | 'ask' | 'deny';

/** The settings file `config/app.json`. */
export interface AppConfig {
  adapters: AdapterEntry[];
  theme?: Theme;
  features: { lightApp: boolean; businessMap: boolean; [name: string]: boolean };
  accentColor: AccentColor;
  locale: LocaleSetting;
  setupNeverShow?: boolean;
  helpUrl?: string;
  /** Chat id to permission id to the user's standing answer. */
  agentBrowserPermissions?: Record<string, Record<string, PermissionMode>>;
  companyServer?: { serverUrl?: string };
  [other: string]: unknown;
}

/** What the page's own menu needs to know of the backend. */
export interface MenuFacts {
  /** A configured address of the online help. */
  helpUrl: string | null;
  /** Whether there is a document with the id "guide". */
  hasLocalGuide: boolean;
  logFile: string | null;
}

/** A choice in the menus of the desktop shell, which has already stored it; the page applies it at once. */
export type MenuAction =
  | { type: 'navigate'; tab: 'settings' | 'docs'; docId?: string }
  | { type: 'features'; features: AppConfig['features'] }
  | { type: 'theme'; theme: Theme }
  | { type: 'accent'; accent: AccentColor }
  | { type: 'locale'; locale: LocaleSetting };
