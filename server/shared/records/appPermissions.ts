// What a mini app may do: what it asks for, and what its user has chosen.

import type { PermissionMode } from './config.ts';

export interface FsScope {
  /** `workspace` for the app's own folder, an absolute path, or one below `~`. */
  path: string;
  access: 'read' | 'read-write';
}

/** Beside these members, each permission of a web page or of the local computer is asked for with `true`. */
export interface AppPermissions {
  fs?: FsScope[];
  network?: boolean;
  /** `*`: all of them. Without it, the agents of its own workflows. */
  agents?: '*' | string[];
  knowledge?: boolean;
  /** Agents may read and operate its page. */
  browser?: boolean;
  /** The outside resources of its programs, by id. */
  runtimeExternal?: string[];
  [permission: string]: unknown;
}

/** As it is stored; what no longer stands in the declaration counts for nothing. */
export interface AppGrants {
  fs?: FsScope[];
  network?: boolean;
  /** Null: the agents of its own workflows, whatever it asks for. */
  agents?: '*' | string[] | null;
  knowledge?: boolean;
  browser?: boolean;
  runtimeExternal?: string[];
  [permission: string]: unknown;
}

/** What the choices of the user come to. */
export interface EffectiveGrants {
  fs: FsScope[];
  network: boolean;
  /** Absent: the agents of its own workflows. */
  agents?: '*' | string[];
  knowledge: boolean;
  browser: boolean;
  runtimeExternal: string[];
  [permission: string]: PermissionMode | unknown;
}
