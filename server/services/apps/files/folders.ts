import { join } from 'node:path';
import { workspaceDir } from '../../../storage/appWorkspace.ts';

/** The programs of an app, */
export const runtimeDir = (appId: string): string => join(workspaceDir(appId), 'runtime');
/** and what they write. It never travels. */
export const dataDir = (appId: string): string => join(workspaceDir(appId), 'runtime-data');
