import type { MapMount } from '../../server/shared/records/map.ts';
import { translate as t } from '../shared/i18n.ts';
import { agentSwatch } from './colours.ts';

/** What mounts name, as `useCatalogueStore` has it; nothing is missing from a list that hasn't been read. */
interface Catalogue {
  jobs: { id: string; title: string }[] | null;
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

export const JOB_COLOUR = '#6B7C93';
export const HOOK_COLOUR = '#A87D4A';

export function mountInfo(
  { item_type: type, item_id: id, alias }: Pick<MapMount, 'item_type' | 'item_id' | 'alias'>,
  { jobs, agents, hooks }: Catalogue,
): MountInfo {
  if (type === 'agent') {
    const agent = agents?.find(({ pureId }) => pureId === id);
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
    const desc = hook?.type || t(available ? 'map.node.mount.hook' : 'map.node.mount.hookGone');
    return { name: alias || t('map.node.mount.hook'), desc, color: HOOK_COLOUR, available };
  }
  const job = jobs?.find(each => each.id === id);
  const available = !jobs || !!job;
  const desc = t(available ? 'map.node.mount.workflow' : 'map.node.mount.workflowGone');
  return { name: alias || job?.title || t('map.node.mount.workflow'), desc, color: JOB_COLOUR, available };
}
