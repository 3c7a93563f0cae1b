import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { DATA_DIR } from '../../config.ts';
import { canNameAgent } from '../../shared/rules/agentId.ts';

/** The folder in which an agent keeps the files it makes; it exists afterwards. */
export function workspacePath(agentId: string): string {
  if (!canNameAgent(agentId)) throw new Error(`"${agentId}" names no agent`);
  const path = join(DATA_DIR, 'workspace', agentId);
  mkdirSync(path, { recursive: true });
  return path;
}

/** The part of a system prompt that names the folder. */
export function workspaceSection(agentId: string): string {
  return `

[Workspace]
Your dedicated workspace is: ${workspacePath(agentId)}
By default, save all files you create or generate to this directory. You may create subdirectories inside it if needed. Only save files to a different location when the user explicitly asks you to.`;
}
