// What the editor of a mini app works with.

import type { AppPermissions, EffectiveGrants } from './appPermissions.ts';
import type { ProgramStatus } from './appPrograms.ts';
import type { AppRuntime } from './appRuntime.ts';
import type { AppInput, AppUi, AppVerification, PageDocument, VerificationResult } from './apps.ts';

/** All of an app that its author can change. */
export interface AppContainer {
  /** As in `AppRecord`. */
  generation: number;
  id: string;
  title: string;
  description: string;
  inputs: AppInput[];
  ui: AppUi | null;
  /** The document of a composed page; null when there is none. */
  uiSchema: PageDocument | null;
  /** The sources of its own blocks, by their paths below `ui/`. */
  components: Record<string, string>;
  runtime: AppRuntime | null;
  /** Where its outside resources are on this computer. */
  runtimeBindings: Record<string, unknown>;
  runtimeFiles: Record<string, string>;
  permissions: AppPermissions | null;
  granted: EffectiveGrants;
  containerLibraries: string[];
  containerKbDocs: string[];
  workflows: AppWorkflow[];
  /** Names this state: a save says which one it replaces. */
  authoringRevision: string;
  currentPlatform: string;
  runtimeStatus: ProgramStatus;
  /** What was found out about it the last time, */
  verification: VerificationResult | null;
  /** and what proves that it does its work. */
  verificationDeclaration: AppVerification | null;
  workspaceDir: string;
  /** The files of a bundled page. */
  vendorFiles: string[];
}

export interface AppWorkflow {
  alias: string;
  title: string;
  isDefault: boolean;
  /** What it was copied from. */
  sourceJobId: string | null;
  /** The job that runs it; only the list of workflows tells it. */
  jobId?: string;
}
