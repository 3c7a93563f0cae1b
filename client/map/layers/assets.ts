import type { BusinessEntry, MapMount, MountType } from '../../../server/shared/records/map.ts';
import { isSameAgent } from '../../../server/shared/rules/agentId.ts';
import { translate as t } from '../../shared/i18n.ts';
import { businessNodes } from '../../shared/names/businessNodes.ts';
import { kindOfTrigger } from '../mountInfo.ts';

/** An app, a job, an agent or a trigger, as its list has it. */
export interface ListedItem {
  id: string;
  title?: string | null;
  name?: string | null;
  description?: string | null;
  /** These three say more of an agent, */
  pureId?: string;
  role?: string | null;
  status?: string;
  /** and these of a trigger. */
  schedule?: string | null;
  type?: string | null;
}

/** Null is a list that hasn't been read: nothing is missing from it. */
export type Lookups = Record<MountType, ListedItem[] | null>;

/** Something that works at nodes: one, however many have it. */
export interface LayerAsset {
  key: string;
  itemType: MountType;
  itemId: string;
  name: string;
  description: string;
  /** It has been deleted, and the nodes still have it. */
  missing: boolean;
  nodeIds: string[];
}

export const assetKey = (itemType: string | undefined, itemId: string | undefined): string =>
  `${itemType ?? ''}:${itemId ?? ''}`;

export const keyOfMount = (mount: MapMount): string => assetKey(mount.item_type, mount.item_id);

export function findMountedItem(type: MountType, id: string, lookups: Lookups): ListedItem | undefined {
  const isIt = (item: ListedItem) =>
    type === 'agent' ? isSameAgent(item.pureId || item.id, id) : String(item.id) === String(id);
  return lookups[type]?.find(isIt);
}

export function collectLayerAssets(
  business: BusinessEntry | null | undefined,
  lookups: Lookups,
): LayerAsset[] {
  const assets = new Map<string, LayerAsset>();
  for (const { node } of businessNodes(business)) {
    for (const mount of node.mounts) {
      const key = keyOfMount(mount);
      const asset = assets.get(key) ?? toAsset(mount, lookups);
      asset.name ||= mount.alias ?? '';
      if (!asset.nodeIds.includes(node.id)) asset.nodeIds.push(node.id);
      assets.set(key, asset);
    }
  }
  return [...assets.values()];
}

function toAsset(mount: MapMount, lookups: Lookups): LayerAsset {
  const entry = findMountedItem(mount.item_type, mount.item_id, lookups);
  return {
    key: keyOfMount(mount),
    itemType: mount.item_type,
    itemId: mount.item_id,
    name: mount.alias || entry?.title || entry?.name || '',
    description: (entry && describe(mount.item_type, entry)) || '',
    missing: !entry && lookups[mount.item_type] !== null,
    nodeIds: [],
  };
}

function describe(type: MountType, entry: ListedItem) {
  if (type === 'agent') return entry.role;
  return type === 'hook' ? entry.schedule || kindOfTrigger(entry.type) : entry.description;
}

export const displayName = ({ name, itemType }: Pick<LayerAsset, 'name' | 'itemType'>): string =>
  name || t(`table.assetType.${itemType}`);

export function initialOf(name: string): string {
  const [first = '·'] = name.trim();
  return first;
}
