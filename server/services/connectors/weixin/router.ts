import { t } from '../../../i18n/index.ts';
import type { ConnectorAgents } from '../../../shared/records/connectors.ts';
import type { WeixinMessage } from './records.ts';

/** Whom a message is for, or what the connector itself answers. */
export type WeixinRoute =
  /** `isNamed`: the contact goes on with this agent. */
  { agentId: string; text: string; isNamed: boolean } | { reply: string; agentId?: string };

/** What somebody has written; pictures, voices and files say nothing here. */
export function textOf({ item_list: items, message_type: type = 1 }: WeixinMessage): string {
  if (type !== 1 || !Array.isArray(items)) return '';
  const texts = items.map(item => (item?.type === 1 ? item.text_item?.text : ''));
  return texts
    .filter(text => typeof text === 'string' && text)
    .join('\n')
    .trim();
}

/** Finds whom a text names, or else goes on with the contact's current agent. Who names nobody is told how to. */
export function routeMessage(text: string, agents: ConnectorAgents, current?: string): WeixinRoute {
  if (text === '/agents') return { reply: listAgents(agents) };
  const use = /^\/use\s+(.*)$/s.exec(text);
  const called = use ? use[1]! : text.startsWith('@') ? text.slice(1) : null;
  if (called === null) {
    return current && agents[current]
      ? { agentId: current, text, isNamed: false }
      : { reply: t('connectors.weixinNobody') };
  }
  const found = findAgent(called, agents);
  if (!found) return { reply: t('connectors.weixinNotFound', { name: called.split(/\s/)[0] }) };
  const { agentId, rest } = found;
  if (!use && rest) return { agentId, text: rest, isNamed: true };
  return { agentId, reply: t('connectors.chosen', { name: agents[agentId]!.alias }) };
}

/** The longest alias or id with which the text begins, as one name may be the beginning of another. */
function findAgent(text: string, agents: ConnectorAgents): { agentId: string; rest: string } | null {
  const names = Object.entries(agents).flatMap(([agentId, { alias }]) =>
    [alias, agentId].map(name => ({ agentId, name })),
  );
  const fits = ({ name }: { name: string }) =>
    text.slice(0, name.length).toLowerCase() === name.toLowerCase() &&
    /^(\s|$)/.test(text.slice(name.length));
  const [found] = names.filter(fits).sort((a, b) => b.name.length - a.name.length);
  return found ? { agentId: found.agentId, rest: text.slice(found.name.length).trim() } : null;
}

function listAgents(agents: ConnectorAgents): string {
  const names = Object.values(agents).map(({ name, alias }) =>
    name === alias ? `@${alias}` : `@${alias} (${name})`,
  );
  return [t('connectors.weixinAgents'), ...names].join('\n');
}
