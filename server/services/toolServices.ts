import type { ToolServices } from '../runtime/tools/definition.ts';
import { agentApps } from './apps/index.ts';
import * as browsers from './browser/index.ts';
import { agentConnectors } from './connectors/index.ts';
import * as triggers from './hooks/index.ts';
import { agentDocuments, agentFiles, agentLibraries, agentMemory } from './knowledge/index.ts';
import { agentMail } from './mail/index.ts';
import * as map from './map/index.ts';
import { updatePlandeck } from './plandecks/index.ts';
import { sendFromAgent, subagents } from './turns/index.ts';
import { startWorkflow } from './workflow/index.ts';

/** What the tools of every agent reach in the services, which stand above them. */
export const toolServices: ToolServices = {
  subagents,
  updatePlandeck,
  triggers,
  send: sendFromAgent,
  mail: agentMail,
  memory: agentMemory,
  documents: agentDocuments,
  libraries: agentLibraries,
  files: agentFiles,
  map,
  tables: { ...map, startBatch: (tableId, batch) => map.startBatch(tableId, batch, startWorkflow) },
  nodeKnowledge: map,
  connectors: agentConnectors,
  apps: agentApps,
  browsers,
};
