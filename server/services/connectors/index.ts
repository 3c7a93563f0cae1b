/*
 * Builds one manager for the three chat platforms at first use and shares it with all callers
 * here. The start of the backend prepares it and gets back the function that stops it. Agents
 * reach it through a narrower object, which lists connectors, tells their status and runs an
 * official tool in the agent's own workspace.
 */
import { join } from 'node:path';
import { DATA_DIR } from '../../config.ts';
import type { Stop } from '../../lifecycle/parts.ts';
import type { AgentConnectors } from '../../runtime/tools/connectors/types.ts';
import { atMost } from '../../shared/atMost.ts';
import { workspacePath } from '../agents/index.ts';
import { FeishuHost } from './feishu/host.ts';
import { ConnectorManager } from './manager.ts';
import { refuseOwnRecords } from './ownRecords.ts';
import { WecomHost } from './wecom/host.ts';
import { WeixinHost } from './weixin/host.ts';

export type { ConnectorManager } from './manager.ts';
export { refusal } from './refusals.ts';

/** A platform that doesn't answer holds up the start of the backend no longer than this. */
const PREPARE_MS = 15_000;

let manager: ConnectorManager | null = null;

/** The chat platforms on which people reach the agents. */
export function connectors(): ConnectorManager {
  const folder = join(DATA_DIR, 'connectors');
  // `??=` makes the hosts once; a second set would keep its own state over the same folders.
  manager ??= new ConnectorManager([
    new WeixinHost(join(folder, 'weixin')),
    new WecomHost(join(folder, 'wecom')),
    new FeishuHost(join(folder, 'feishu')),
  ]);
  return manager;
}

export async function startConnectors(): Promise<Stop> {
  await atMost(PREPARE_MS, connectors().prepare());
  return () => connectors().stopAll();
}

export const agentConnectors: AgentConnectors = {
  list: () => connectors().list(),
  status: id => connectors().get(id).getStatus(),
  async runCli(id, args, agentId) {
    const folder = workspacePath(agentId);
    // Checked against the folder in which the tool then runs, so relative paths mean the same in
    // both places.
    refuseOwnRecords(args, folder);
    return connectors().runCli(id, args, folder);
  },
};
