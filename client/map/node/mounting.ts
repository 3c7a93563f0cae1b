import type { MountType } from '../../../server/shared/records/map.ts';
import { api } from '../../shared/api/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useToast } from '../../shared/toast.ts';

const { toast } = useToast();

/** Hangs something on a node, under its own name; answers the id of the mount. */
export async function addMount(
  nodeId: string,
  itemType: MountType,
  item: { id: string; name: string },
): Promise<string> {
  // What a trigger is called is told by its mount alone.
  const alias = itemType === 'hook' ? item.name : undefined;
  const mount = { nodeId, itemType, itemId: item.id, alias };
  const { id, wiring } = await api.createMapMount(mount);
  const errors = wiring?.errors ?? [];
  if (errors[0]) {
    toast.error(t('map.node.mount.wiringFailed', { n: errors.length, error: errors[0].error }));
  }
  return id;
}

export async function removeMount(id: string): Promise<void> {
  try {
    await api.deleteMapMount(id);
  } catch (error) {
    toast.error(t('map.node.mount.removeFailed', { message: (error as Error).message }));
  }
}
