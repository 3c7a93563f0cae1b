// The programs that a mini app brings, and what they need of the machine.

export interface AppRuntime {
  /** The service that answers for the app. */
  primary: string | null;
  processes: AppProcess[];
  external?: ExternalResource[];
}

export interface AppProcess {
  id: string;
  /** `resource`: a file that others use; `one-shot`: runs to its end when a check asks for it. */
  kind: 'service' | 'worker' | 'resource' | 'one-shot';
  profile: 'node' | 'python' | 'rust' | 'generic';
  /** The app starts without a program that has `false` here. */
  required?: boolean;
  /** The name of the port that it listens on. */
  port?: string | false;
  readiness: Readiness;
  /** `bounded`: a worker that ends by itself is started again a few times. */
  restart: 'never' | 'bounded';
  capabilities: ('addons' | 'child-process' | 'network')[];
  packages: Partial<Record<string, AppPackage>>;
}

/** When a program counts as started. */
export interface Readiness {
  type: 'http' | 'spawn' | 'stdout' | 'file' | 'exit' | 'none';
  path?: string;
  contains?: string;
  timeoutMs?: number;
}

/** A program as it was built for one platform. Its paths are relative to `root`. */
export interface AppPackage {
  /** `runtime` or a folder below. */
  root?: string;
  entry?: string;
  interpreter?: string;
  runtimeVersion?: string;
  executable?: string;
  /** `executable` is a command of this machine. */
  system?: boolean;
  /** The project on this machine in whose folder it lies. */
  external?: string;
  cwd?: string;
  args?: string[];
  env?: Record<string, string>;
  artifacts?: Artifact[];
}

/** A native file, by which its bytes are known. */
export interface Artifact {
  path: string;
  sha256: string;
  mode?: string;
}

/** Something outside the app that its programs use. */
export type ExternalResource = ExternalApi | ExternalProject;

export interface ExternalApi {
  id: string;
  kind: 'api';
  url?: string;
  /** The input of the app that holds the key. */
  credentialInput?: string;
  required?: boolean;
}

export interface ExternalProject {
  id: string;
  kind: 'project';
  path?: string;
  access?: 'read' | 'read-write';
  required?: boolean;
}

/** Where an app can run, by platform. */
export type RuntimeAvailability = Record<string, PlatformAvailability>;

export interface PlatformAvailability {
  status: 'available' | 'incomplete' | 'unavailable';
  issues: RuntimeIssue[];
}

/** Why it can't run there. The page has words of its own for each code. */
export interface RuntimeIssue {
  code: RuntimeIssueCode;
  message: string;
}

export type RuntimeIssueCode =
  | 'PLATFORM_UNAVAILABLE'
  | 'SYSTEM_COMMAND_MISSING'
  | 'EXTERNAL_PROJECT_UNAVAILABLE'
  | 'EXTERNAL_PROJECT_GRANT_REQUIRED'
  | 'EXTERNAL_API_UNAVAILABLE'
  | 'EXTERNAL_API_GRANT_REQUIRED'
  | 'EXTERNAL_PROJECT_FILE_MISSING'
  | 'EXTERNAL_PROJECT_CWD_MISSING'
  | 'PACKAGE_FILE_MISSING'
  | 'PACKAGE_NOT_EXECUTABLE'
  | 'PACKAGE_CWD_MISSING'
  | 'PACKAGE_ARTIFACT_MISSING'
  | 'INVALID_RUNTIME';
