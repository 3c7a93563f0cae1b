import type { VerificationResult } from '../../../shared/records/apps.ts';

/** An app as whoever writes it reads it. */
export interface AuthoredApp {
  title: string;
  app: Record<'icon' | 'tagline' | 'themeColor' | 'buttonText', string>;
  runtime: { external?: { id: string }[] } | null;
  runtimeBindings: Record<string, unknown>;
  /** The sources of its own blocks and its programs, by their paths. */
  components: Record<string, string>;
  runtimeFiles: Record<string, string>;
  [member: string]: unknown;
}

type Payload = Record<string, unknown>;

/** What agents can do with mini apps. What can't be done is thrown in words for them. */
export interface AgentApps {
  create: (payload: Payload) => Promise<{ id: string }>;
  read: (appId: string) => Promise<AuthoredApp>;
  /** `change` makes the new app of the present one: nobody saves in between. */
  update: (
    appId: string,
    change: (now: AuthoredApp) => Payload,
    workflow?: { alias: string; steps: unknown },
  ) => Promise<AuthoredApp>;
  /** Whether a path leads to a project of the user from which an app starts programs. */
  leadsToProject: (path: string) => boolean;
  /** Where permissions newly ask for the right to write, by the paths in them. */
  placesToWrite: (permissions: unknown, before?: unknown) => [path: string, place: string][];
  importFiles: (
    appId: string,
    mappings: unknown,
    options: { agentId: string; mode?: unknown },
  ) => Promise<{
    /** For which programs are built here; null where apps can't have any. */
    platform: string | null;
  }>;
  /** Its page is opened in the browser of the chat or, where that can't show it, in the workbench. */
  verify: (appId: string, chatSessionId?: string | null) => Promise<object>;
  start: (appId: string, options: { restart: boolean }) => Promise<object>;
  stop: (appId: string) => Promise<object>;
  runtime: (appId: string) => Promise<object>;
  logs: (appId: string, query: Payload, options: { withAttempts: boolean }) => Promise<object>;
  exportToFile: (appId: string) => Promise<{ ready: boolean; verification: VerificationResult }>;
}
