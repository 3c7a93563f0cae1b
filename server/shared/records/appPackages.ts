// Mini apps on their way to other people: what their author decides, and what whoever takes one in does.

import type { AppPermissions, AppRefusals, EffectiveGrants } from './appPermissions.ts';
import type { ExternalResource, RuntimeAvailability } from './appRuntime.ts';
import type { AppInput, AppUi, VerificationResult } from './apps.ts';
import type { McpServerEntry } from './runtime.ts';

/** What an app relies on that only its author's computer has. */
export interface AppScan {
  paths: ScannedPath[];
  mcpServers: { id: string; name: string; transport: string; suggested: boolean }[];
  skills: { name: string; sizeBytes: number; suggested: boolean }[];
  libraries: { id: string; name: string; entryCount: number; sizeBytes: number; suggested: boolean }[];
  docs: { id: string; folder: string; title: string; sizeBytes: number }[];
  sensitive: SecretFinding[];
}

/** A file or folder of this computer, with the places that name it. */
export interface ScannedPath {
  path: string;
  occurrences: string[];
  /** It lies in the folder of the app, whose texts find it there wherever the app is: it goes along or stays here. */
  isOwn?: true;
}

/** What looks like a secret. */
export interface SecretFinding {
  id: string;
  /** The label of the text that holds it. */
  file: string;
  kind: string;
  value: string;
  masked: string;
  /** The line around it. */
  preview: string;
}

/** An unpacked package, before anything of it is taken in. */
export interface PreparedImport {
  tmpDir: string;
  preview: ImportPreview;
}

export interface ImportPreview {
  app: {
    id: string;
    title: string;
    tagline?: string;
    description?: string;
    icon?: string;
    themeColor?: string;
    inputs?: AppInput[];
    [member: string]: unknown;
  };
  packageBytes: number;
  formatWarning: string | null;
  permissions: AppPermissions | null;
  /** Where the folders are that it asks for, by their paths in it. */
  places: Record<string, string>;
  ui: AppUi | null;
  runtime: {
    external: ExternalResource[];
    currentPlatform: string;
    availability: RuntimeAvailability;
    [member: string]: unknown;
  } | null;
  workflows: { alias: string; title: string }[];
  exportedFrom: unknown;
  validationWarnings: string[];
  /** An app with the same id is here. */
  idConflict: boolean;
  /** One that was deleted here has left its data: the user says whether this is the same app. */
  formerData: boolean;
  /** What its user has chosen for it. */
  installed: {
    permissions: AppPermissions | null;
    granted: EffectiveGrants;
    /** What was refused of what it asks for now, also if the last version didn't. */
    refused: AppRefusals;
    /** Its programs were not to start. */
    awaitsStart: boolean;
    runtimeBindings: Record<string, string>;
    /** The outside resources that it may use, with the places where they are. */
    external: { resource: ExternalResource; place: string }[];
    inputs: AppInput[];
    /** The inputs that hold a key, which stays when `MASK` is sent for it. */
    credentials: string[];
    agentsInstead: Record<string, string>;
  } | null;
  bundled: {
    mcpServers: Pick<McpServerEntry, 'name' | 'transport' | 'command' | 'args' | 'env' | 'url'>[];
    skills: { name: string; sizeBytes: number }[];
    libraries: { id: string; name: string; sizeBytes: number }[];
    docs: { id: string; title?: string; sizeBytes?: number }[];
    resources: unknown[];
  };
  /** What of it is here, by names and ids. */
  nameConflicts: { skills: string[]; mcpServers: string[]; libraries: string[]; docs: string[] };
  missing: MissingItem[];
  requiredTools: string[];
  agentDeclaredTools: string[];
  agents: { id: string; name: string; role: string; status: 'new' | 'same' | 'different' }[];
  /** All agents that work for the app or speak with its page, be they in the package or here. */
  workers: { id: string; name: string }[];
  localAgents: { id: string; name: string }[];
}

/** Something that an app needs and that neither its package nor this computer has. */
export interface MissingItem {
  kind: 'mcp' | 'skill' | 'library';
  name: string;
}

export interface ImportResult {
  jobId: string;
  overwritten: boolean;
  installed: true;
  ready: boolean;
  localReady: boolean;
  operationalReady: boolean;
  availability: RuntimeAvailability;
  verification: VerificationResult | null;
  verificationError?: string;
}
