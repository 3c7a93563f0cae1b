import { businessMapTools } from './businessMap.ts';
import { businessTableTools } from './businessTables.ts';
import type { ToolFamily } from './definition.ts';
import { documentTools } from './documents.ts';
import { fileTools } from './files/index.ts';
import { jobTools } from './jobs.ts';
import { libraryTools } from './libraries.ts';
import { mailTools } from './mail.ts';
import { mcpServerTools } from './mcpServers.ts';
import { memoryTools } from './memory.ts';
import { messagingTools } from './messaging.ts';
import { nodeKnowledgeTools, runKnowledgeTools } from './nodeKnowledge.ts';
import { plandeckTools } from './plandecks.ts';
import { scriptTools } from './scripts/index.ts';
import { skillTools } from './skills.ts';
import { subagentTools } from './subagents.ts';
import { triggerTools } from './triggers.ts';
import { webSearchTools } from './webSearch/index.ts';

/** Every family of built-in tools, in the order in which the model sees them. */
export const TOOL_FAMILIES: ToolFamily[] = [
  fileTools,
  skillTools,
  scriptTools,
  webSearchTools,
  jobTools,
  subagentTools,
  plandeckTools,
  triggerTools,
  messagingTools,
  mailTools,
  businessTableTools,
  businessMapTools,
  nodeKnowledgeTools,
  documentTools,
  libraryTools,
  memoryTools,
  mcpServerTools,
  runKnowledgeTools,
];
