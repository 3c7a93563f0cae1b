import { join } from 'node:path';
import { workspaceDir } from '../../../storage/appWorkspace.ts';

/** What the programs of an app write. It never travels. */
export const dataDir = (appId: string): string => join(workspaceDir(appId), 'runtime-data');
