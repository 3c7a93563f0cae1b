// What a mini app may do: what it asks for, and what its user has chosen.

import type { SwitchedPermission } from '../rules/appPermissions.ts';
import type { PermissionMode } from './config.ts';

export interface FsScope {
  /** `workspace` for the app's own folder, an absolute path, or one below `~`. */
  path: string;
  access: 'read' | 'read-write';
}

/** Beside these members, each permission of a web page or of the local computer is asked for with `true`. */
export interface AppPermissions extends Partial<Record<SwitchedPermission, boolean>> {
  fs?: FsScope[];
  /** `*`: all of them. Without it, the agents of its own workflows. */
  agents?: '*' | string[];
  /** The outside resources of its programs, by id. */
  runtimeExternal?: string[];
  [permission: string]: unknown;
}

/** As it is stored; what no longer stands in the declaration counts for nothing. */
export interface AppGrants extends Partial<Record<SwitchedPermission, boolean>> {
  fs?: FsScope[];
  /** Null: the agents of its own workflows, whatever it asks for. */
  agents?: '*' | string[] | null;
  runtimeExternal?: string[];
  [permission: string]: unknown;
}

/** What the user has refused of what an app has ever asked for. */
export interface AppRefusals {
  /** `*`: all but those that were chosen. */
  agents?: '*' | string[];
  /** With `read`, the folder is closed; with `read-write`, only writing is refused. */
  fs?: FsScope[];
  runtimeExternal?: string[];
  /** Of the others, what was chosen instead of yes: `false`, `deny` or `ask`. */
  [permission: string]: unknown;
}

/** What the choices of the user come to. */
export interface EffectiveGrants extends Record<SwitchedPermission, boolean> {
  fs: FsScope[];
  /** Absent: the agents of its own workflows. */
  agents?: '*' | string[];
  runtimeExternal: string[];
  [permission: string]: PermissionMode | unknown;
}
