/*
 * Edits the agents that contacts can reach and the list of who may write to them. The commands
 * change `settings.current` in place and then call `settings.save()`, so an error thrown before
 * the edit leaves the settings as they were. Sync and bind ask the backend which agents exist; the
 * others work on the settings alone.
 */
import { bare } from '../../../../shared/rules/agentId.ts';
import type { WeixinConnector } from '../connector.ts';
import type { Arguments, Outcome } from './output.ts';
import type { VantrelClient } from './vantrelClient.ts';

/** Whom people can write to, and by which name. */
export async function agentsCommand(
  { settings }: WeixinConnector,
  client: VantrelClient,
  args: Arguments,
): Promise<Outcome> {
  const { agents } = settings.current;
  const [command, id = ''] = args.words;
  switch (command) {
    case 'sync':
      return syncAgents(settings, client);
    case 'bind':
      return bindAgent(settings, client, args);
    case 'unbind':
      if (!agents[id]) throw new Error(`未绑定 ${id}`);
      delete agents[id];
      settings.save();
      return { data: { removed: id } };
    default:
      return { data: agents };
  }
}

async function syncAgents(settings: WeixinConnector['settings'], client: VantrelClient): Promise<Outcome> {
  const { agents } = settings.current;
  const taken = new Set<string>();
  for (const { id, name = id, connected } of await client.agents()) {
    if (!connected) continue;
    // An alias that was bound earlier outlives a sync; the agent's name is only the first choice
    // for one without an alias.
    const wanted = agents[id]?.alias || name;
    const alias = taken.has(wanted.toLowerCase()) ? id : wanted;
    taken.add(alias.toLowerCase());
    agents[id] = { name, alias };
  }
  settings.save();
  // Counts what is stored, including agents that are not connected now: a sync removes nobody.
  const count = Object.keys(agents).length;
  const text = `已同步 ${count} 个 Agent；微信消息仍只会发给被 @ 或已绑定的一个 Agent。`;
  return { data: { count, agents }, text };
}

async function bindAgent(
  settings: WeixinConnector['settings'],
  client: VantrelClient,
  args: Arguments,
): Promise<Outcome> {
  const { agents } = settings.current;
  const id = bare(args.option('--agent'));
  const alias = args.option('--alias');
  if (!id || !alias) throw new Error('agents bind 需要 --agent ID --alias 别名');
  const known = (await client.agents()).find(agent => agent.id === id);
  if (!known) throw new Error(`Vantrel 中不存在 ${id}`);
  // Compared without case because the router matches names that way. The agent's own entry is left
  // out, so binding it again may keep its alias or change it.
  const isTaken = ([other, entry]: [string, { alias: string }]) =>
    other !== id && entry.alias.toLowerCase() === alias.toLowerCase();
  if (Object.entries(agents).some(isTaken)) throw new Error(`别名已被占用：${alias}`);
  const agent = { name: known.name ?? id, alias };
  agents[id] = agent;
  settings.save();
  return { data: { agent, id }, text: `已绑定 @${alias} → ${id}` };
}

/** Who may write to the agents. */
export function allowCommand({ settings }: WeixinConnector, args: Arguments): Outcome {
  const { allowFrom } = settings.current;
  const [command, id] = args.words;
  if (command === 'add') {
    if (!id) throw new Error('allow add 需要微信用户 ID');
    // Adding somebody twice keeps one entry.
    if (!allowFrom.includes(id)) allowFrom.push(id);
    settings.save();
  }
  return { data: { allowFrom, ...(allowFrom.length === 0 && { default: '仅扫码者' }) } };
}
