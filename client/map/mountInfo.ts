/*
 * Turns a mount into the name, description, colour and availability to show for it. The mount's
 * type picks the branch and with it the list of the catalogue that is searched. An alias comes
 * before the catalogue's name, and a translated or fixed word stands in when both lack. No branch
 * throws for an item that can't be found.
 */
import type { MapMount } from '../../server/shared/records/map.ts';
import { translate as t } from '../shared/i18n.ts';
import { agentSwatch } from './colours.ts';

/** What mounts name, as `useCatalogueStore` has it; nothing is missing from a list that hasn't been read. */
interface Catalogue {
  jobs: { id: string; title: string }[] | null;
  apps: { id: string; title: string }[] | null;
  agents: { pureId: string; name: string; role?: string }[] | null;
  hooks: { id: string; type: string }[] | null;
}

/** How something is shown that works at a node. */
export interface MountInfo {
  name: string;
  desc: string;
  color: string;
  /** False when it has been deleted. */
  available: boolean;
}

/** What sets a trigger off. */
export const kindOfTrigger = (type?: string | null): string =>
  t(`map.node.mount.${type === 'time' || type === 'event' ? type : 'hook'}`);

/**
 * Agents have no fixed colour: theirs is worked out from their id by agentSwatch.
 */
export const APP_COLOUR = '#5B6AD7';
export const JOB_COLOUR = '#6B7C93';
export const HOOK_COLOUR = '#A87D4A';

export function mountInfo(
  { item_type: type, item_id: id, alias }: Pick<MapMount, 'item_type' | 'item_id' | 'alias'>,
  { jobs, apps, agents, hooks }: Catalogue,
): MountInfo {
  if (type === 'agent') {
    const agent = agents?.find(({ pureId }) => pureId === id);
    // With || an empty role, too, gives way to the general word.
    const desc = agent?.role || t('map.node.mount.agent');
    return {
      name: alias || agent?.name || 'Agent',
      desc,
      color: agentSwatch(id),
      available: !agents || !!agent,
    };
  }
  if (type === 'hook') {
    const hook = hooks?.find(each => each.id === id);
    const available = !hooks || !!hook;
    // With hooks still null the trigger counts as available but its type is undefined, so
    // kindOfTrigger answers with the general word for a hook.
    const desc = available ? kindOfTrigger(hook?.type) : t('map.node.mount.hookGone');
    return { name: alias || t('map.node.mount.hook'), desc, color: HOOK_COLOUR, available };
  }
  // Whatever isn't an app is sought among the jobs, as agents and hooks have returned by now.
  const list = type === 'app' ? apps : jobs;
  const item = list?.find(each => each.id === id);
  // Decides the text as well: a deleted app reads map.node.mount.appGone, so each type that gets
  // here needs a text with and without Gone.
  const available = !list || !!item;
  return {
    name: alias || item?.title || t(`map.node.mount.${type}`),
    desc: t(`map.node.mount.${type}${available ? '' : 'Gone'}`),
    color: type === 'app' ? APP_COLOUR : JOB_COLOUR,
    available,
  };
}
