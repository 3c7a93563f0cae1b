import type { MapDataRef, MountType } from './map.ts';
import type { ShellRelease } from './twinShell.ts';

// Businesses as files: what one holds, and what it needs of the workbench that it comes to.

/** Something that a business needs and that somebody here has to choose. */
export type PendingBinding = { key: string; name: string } & (
  | { kind: 'capability'; capabilityKind: MountType; nodeKey: string | null }
  | { kind: 'data_ref'; dataKind: MapDataRef['kind'] }
);

/** What can be chosen for it. */
export interface BindingTarget<Kind = MountType | MapDataRef['kind']> {
  id: string;
  name: string;
  kind: Kind;
}

export interface MapPackagePreview {
  release: ShellRelease;
  packageBytes: number;
  clientRequirement: {
    required?: string;
    actual: string;
    /** Null when the requirement can't be read. */
    compatible: boolean | null;
  };
  examples: { key: string; name: string; size: number }[];
  /** What the author says of their own trial: its `status` and a list of `checks`, if all is well. */
  verification?: unknown;
  /** What the business wants to be allowed; it was checked. */
  permissions?: unknown;
  pendingBindings: PendingBinding[];
  localCapabilities: BindingTarget[];
  localDataRefs: BindingTarget[];
}

/** A package that waits for what the user chooses. */
export interface PreparedImport {
  tmpDir: string;
  preview: MapPackagePreview;
}

export interface ImportChoices {
  businessName: string;
  permissionsConfirmed: boolean;
  /** Its agents begin by themselves when something changes in their tables. */
  wakesAgents: boolean;
  capabilityBindings: Record<string, { itemType: MountType; itemId: string }>;
  dataRefBindings: Record<string, string>;
}
