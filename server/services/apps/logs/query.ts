import { join } from 'node:path';
import { slowDisk } from '../disk/index.ts';
import { dataDir } from '../files/folders.ts';
import type { LogQuery } from './read.ts';

const logsOf = (appId: string): string => join(dataDir(appId), 'logs');

/** What the programs of an app have printed. */
export const query = (appId: string, wanted: LogQuery) => slowDisk.queryLogs(logsOf(appId), wanted);

/** How often they were started, and how each start ended. */
export const attempts = (appId: string, componentId?: string) =>
  slowDisk.listAttempts(logsOf(appId), componentId);
