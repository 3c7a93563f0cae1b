// Mini apps: published jobs with a form, a page, workflows, programs and permissions of their own.

import type { AppGrants, AppPermissions, AppRefusals, EffectiveGrants } from './appPermissions.ts';
import type { ProgramStatus } from './appPrograms.ts';
import type { AppRuntime, RuntimeAvailability } from './appRuntime.ts';
import type { Job } from './jobs.ts';
import type { PlandeckAppInput } from './plandecks.ts';
import type { McpServerEntry } from './runtime.ts';

/** What makes a job a mini app. Packages bring it as their author wrote it, so readers normalise what they use. */
export interface AppMeta {
  published?: boolean;
  /** The job is only the shell around workflow copies, and no list of jobs shows it. */
  container?: boolean;
  /** The schedule doesn't start it. */
  paused?: boolean;
  /** Empty: the title of the job. */
  title?: string;
  icon?: string;
  tagline?: string;
  themeColor?: string;
  buttonText?: string;
  /** Without any, those of the job's cards hold. */
  inputs?: AppInput[];
  /** May be in an older form, as may the programs: `normalizeUi` and `normalizeRuntime` read them. */
  ui?: unknown;
  runtime?: unknown;
  /** Where the outside resources of the programs are on this machine, by their id. */
  runtimeBindings?: Record<string, unknown>;
  verification?: AppVerification;
  /** Its programs wait until the user starts them. */
  awaitsStart?: boolean;
  /** What it asks for, */
  permissions?: AppPermissions;
  /** and what the user has chosen. */
  granted?: AppGrants | null;
  /** What the user had refused when the app was last changed. */
  refused?: AppRefusals;
  /** The agents here that the user has put in the place of those of its package, by the ids of these. */
  agentsInstead?: Record<string, string>;
  /** What it may look up without the permission to search all knowledge. */
  containerLibraries?: string[];
  containerKbDocs?: string[];
  verificationResult?: VerificationResult;
  [member: string]: unknown;
}

/** How an app presents itself; each text may be empty. */
export interface PublishTexts {
  icon: string;
  tagline: string;
  themeColor: string;
  buttonText: string;
}

/** An app as its user sees it, without paths and keys. */
export interface AppRecord {
  id: string;
  /** How many other apps have had the id before: their logins are theirs. */
  generation: number;
  title: string;
  description: string;
  type: Job['type'];
  /** The title of the workflow that was published, which outlives the app; null for those that are nothing else. */
  workflow: string | null;
  paused: boolean;
  app: PublishTexts;
  inputs: AppInput[];
  ui: AppUi | null;
  runtime: AppRuntime | null;
  /** Names the content of the app; like the next, only with a single one. */
  contentRevision?: string;
  /** Names the files of its page, */
  pageRevision?: string;
  /** and those of its programs. */
  programsRevision?: string;
  verificationDeclaration: AppMeta['verification'] | null;
  verification: {
    ready: boolean;
    localReady: boolean;
    stale: boolean;
    status: VerificationResult['status'];
    reason: string | null;
  } | null;
  granted: EffectiveGrants;
  externalResources: { id: string; kind: string; declared: boolean; granted: boolean; bound: boolean }[];
  permissions: AppMeta['permissions'] | null;
  workflows: { alias: string; title: string; isDefault: boolean }[];
}

/** A run of one of its workflows, as the list of them tells it. */
export interface AppRun {
  id: string;
  /** `running`, `completed`, `failed` or `cancelled`. */
  status: string;
  startedAt: string;
  completedAt: string | null;
  /** One line for each field that was filled in; may be empty. */
  inputSummary: string;
}

/** A field of the form from which an app is run. */
export interface AppInput extends PlandeckAppInput {
  default?: unknown;
}

/** The page of an app. */
export type AppUi = ComposedUi | WebUi;

/** Drawn by the workbench from the page document `entry`. */
export interface ComposedUi {
  type: 'composed';
  entry: string;
}

export interface WebUi {
  type: 'web';
  /** `bundled`: a file among the app's own; `runtime`: served by its program. */
  source: 'remote' | 'bundled' | 'runtime';
  entry: string;
  /** Agents can read and operate a `webview`. */
  renderer: 'iframe' | 'webview';
}

/** The document of a composed page. */
export interface PageDocument {
  version: number;
  title?: string;
  layout: PageNode;
  /** The files of its own components below `ui/`, by name. */
  components?: Record<string, string>;
}

export type PageNode = PageLayout | PageBlock;

export interface PageLayout {
  type: 'rows' | 'cols';
  children: PageNode[];
  /** Between two cells, in pixels. */
  gap?: number;
  /** The grid track of each child. */
  sizes?: string[];
}

export interface PageBlock {
  type: string;
  id: string;
  props?: Record<string, unknown>;
  /** What happens at an event of the block. */
  on?: Record<string, PageAction>;
}

export type PageAction =
  | { action: 'runWorkflow'; inputs?: Record<string, unknown>; target?: string }
  | { action: 'chat'; target: string; message?: string }
  | { action: 'setProps'; component: string; props?: Record<string, unknown> }
  | { action: 'openUrl'; url: string }
  | { action: 'requestPermission'; permission: Record<string, unknown> };

/** What proves that the app does its work. */
export interface AppVerification {
  checks: AppCheck[];
  /** What has to be on its page. Earlier versions look for that in a `webview` alone, where it is one of the checks. */
  page?: PageCheck[];
}

export type PageCheck = Pick<AppCheck, 'id' | 'selector' | 'text'> & Partial<Pick<AppCheck, 'expect'>>;

export interface AppCheck {
  id: string;
  kind: 'http' | 'process' | 'ui';
  /** The program that is asked or run. */
  component?: string;
  path?: string;
  method?: 'GET' | 'POST';
  body?: unknown;
  timeoutMs?: number;
  selector?: string;
  /** What stands there, as `expect.includes`, which it goes before. */
  text?: string;
  expect: { status?: number; includes?: string; exitCode?: number; file?: string; [member: string]: unknown };
}

/** What comes with an app, and what whoever takes it in needs to have. */
export interface AppDependencies {
  bundled: {
    mcpServers: McpServerEntry[];
    skills: { name: string; sizeBytes: number }[];
    libraries: { id: string; name: string; entryCount: number; sizeBytes: number }[];
    docs: { id: string; folder: string; title: string; sizeBytes: number }[];
    resources: { path: string; sizeBytes: number }[];
  };
  external: { kind: 'mcp' | 'skill' | 'library'; name: string; detail: string }[];
}

/** The first entry of a package: what the app is. */
export interface AppManifest {
  format: string;
  formatVersion: number;
  app: { id: string; title: string; inputs?: AppInput[]; [member: string]: unknown };
  ui?: AppUi;
  runtime?: AppRuntime;
  verification?: AppVerification;
  permissions?: AppPermissions;
  workflows?: { alias: string; title?: string; sort?: number }[];
  /** The tools of agents that its work needs, and those that its agents name. */
  requiredTools?: string[];
  agentDeclaredTools?: string[];
  dependencies?: AppDependencies;
  [member: string]: unknown;
}

export interface VerificationStage {
  status: 'passed' | 'failed' | 'not_applicable';
  message?: string;
  details?: unknown;
}

/** Whether something is on a page that has to be there. */
export interface PageFinding {
  id: string;
  passed: boolean;
  message?: string;
}

/** What whoever shows the page of an app says about it. */
export interface PageStatus {
  loaded: boolean;
  /** Whether a composed page has got its document. */
  bridgeReady: boolean;
  errors: string[];
  /** Of what has to be on the page. */
  checks?: PageFinding[];
  /** A website in a frame: it may refuse to be shown there, and nobody can tell. */
  unverified?: boolean;
  /** The page wasn't shown at all. */
  unseen?: boolean;
}

/** What was found out about an app that is to be handed on. */
export interface VerificationResult {
  appId: string;
  verificationKind: 'static' | 'local' | 'full';
  saved: VerificationStage;
  runtimeReady: VerificationStage;
  uiVerified: VerificationStage;
  businessReady: VerificationStage;
  exportable: VerificationStage;
  cleanImport: VerificationStage;
  warnings: string[];
  availability: RuntimeAvailability;
  businessChecks?: unknown[];
  runtimeRunId?: string | null;
  operationalReady: boolean;
  localReady: boolean;
  selfContained?: boolean;
  deliveryLabel?: string;
  /** Names the content that was examined. */
  contentRevision?: string;
  deliveryReady: boolean;
  ready: boolean;
  /** It no longer describes the app. */
  stale: boolean;
  staleReason?: string;
  status: 'ready' | 'failed' | 'unverified';
  reason?: string;
  checkedAt: string;
  invalidatedAt?: string;
}

export interface AppEvents {
  app_created: { appId: string };
  app_updated: { appId: string };
  app_deleted: { appId: string };
  /** Its programs have started or ended, or are about to. */
  app_runtime_updated: ProgramStatus;
  /** A page of the workbench is to open it, or only to look at its page, and to say so under this id. */
  vnxapp_open: { appId: string; openId: string; isProof?: true };
  /** A page of the workbench that shows the app is to look at it or to act in it, and to answer under this id. */
  vnxapp_browser_request: {
    appId: string;
    reqId: string;
    payload: Record<string, unknown>;
    record: boolean;
  };
  /** Nobody waits for this answer any more. */
  vnxapp_browser_cancel: { appId: string; reqId: string };
}
