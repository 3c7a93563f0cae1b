import { messagingTools } from './agents/messaging.ts';
import { subagentTools } from './agents/subagents.ts';
import { miniAppTools } from './apps/miniApps.ts';
import { appBrowserTools } from './browser/appBrowser.ts';
import { chatBrowserTools } from './browser/chatBrowser.ts';
import { connectorTools } from './connectors/connectors.ts';
import type { ToolFamily } from './definition.ts';
import { fileTools } from './files/index.ts';
import { triggerTools } from './hooks/triggers.ts';
import { documentTools } from './knowledge/documents.ts';
import { libraryTools } from './knowledge/libraries.ts';
import { memoryTools } from './knowledge/memory.ts';
import { mailTools } from './mail/mail.ts';
import { businessMapTools } from './map/businessMap.ts';
import { businessTableTools } from './map/businessTables.ts';
import { nodeKnowledgeTools, runKnowledgeTools } from './map/nodeKnowledge.ts';
import { plandeckTools } from './plandecks/plandecks.ts';
import { scriptTools } from './scripts/index.ts';
import { mcpServerTools } from './settings/mcpServers.ts';
import { skillTools } from './skills/skills.ts';
import { webSearchTools } from './webSearch/index.ts';
import { jobTools } from './workflow/jobs.ts';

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
  chatBrowserTools,
  businessTableTools,
  businessMapTools,
  nodeKnowledgeTools,
  miniAppTools,
  appBrowserTools,
  documentTools,
  libraryTools,
  memoryTools,
  mcpServerTools,
  runKnowledgeTools,
  connectorTools,
];
