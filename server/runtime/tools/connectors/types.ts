import type { ConnectorStatus } from '../../../shared/records/connectors.ts';

/** What agents can do with the chat platforms. */
export interface AgentConnectors {
  list: () => ConnectorStatus[];
  status: (id: string) => ConnectorStatus;
  /** Runs the platform's official tool with the files of the agent's workspace. */
  runCli: (id: string, args: string[], agentId: string) => Promise<{ stdout: string; stderr: string }>;
}
