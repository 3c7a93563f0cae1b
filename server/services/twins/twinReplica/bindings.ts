/*
 * Keeps the link between the capabilities that a shared business declares and the agents,
 * workflows or apps on this device that carry them out. A binding is checked against the shell's
 * definition and against what exists here before it is stored. Each change ends with
 * `map_updated`, so that open pages read the map again. Deletions elsewhere in the program arrive
 * as events and take their bindings with them.
 */
import { addListener, broadcast } from '../../../events/sse.ts';
import { getJob } from '../../../models/job.ts';
import {
  listBindings,
  removeBinding,
  removeBindingsOf,
  storeBinding,
} from '../../../models/twins/bindings.ts';
import type { CapabilityBinding } from '../../../shared/records/twinReplica.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { parseAgentMd } from '../../../storage/personas/index.ts';
import { requireTwin } from './twins.ts';

export const bindings = (twinId: string): CapabilityBinding[] => listBindings(twinId);

/** Says which agent or job of this device does what a shared business asks for. */
export function bindCapability(
  twinId: string,
  capabilityKey: string,
  itemType: unknown,
  itemId: unknown,
): CapabilityBinding[] {
  const capability = requireTwin(twinId).shell?.definition.capabilities?.find(
    ({ key }) => key === capabilityKey,
  );
  if (!capability) throw new Refusal(400, '壳中不存在该能力', { code: 'CAPABILITY_UNKNOWN' });
  const { kind } = capability;
  // Whatever isn't an agent or a workflow is done by an app: kind `workflow` asks for itemType
  // `workflow`, while any third kind asks for `app`.
  const expected = kind === 'agent' || kind === 'workflow' ? kind : 'app';
  if (itemType !== expected) {
    const details = { type: expected };
    throw new Refusal(400, `该能力需要绑定 ${expected}`, { code: 'CAPABILITY_TYPE', details });
  }
  const id = String(itemId ?? '');
  // Workflows and apps are both looked up as jobs; just agents have a file of their own.
  const exists = expected === 'agent' ? parseAgentMd(id) : getJob(id);
  if (!exists) throw new Refusal(400, '本机运行能力不存在', { code: 'LOCAL_ITEM_MISSING' });
  storeBinding(twinId, { capabilityKey, itemType: expected, itemId: id });
  broadcast('map_updated', {});
  return bindings(twinId);
}

/** Takes the place of what is deleted free, until the returned function is called. */
export const followDeletions = (): (() => void) =>
  addListener((event, data) => {
    const { id, appId } = data as { id: string; appId: string };
    const isGone = event === 'agent_deleted' || event === 'job_deleted';
    // The id stands in another field for apps, so they are freed by `appId` and type. Other events
    // give false here and tell the pages nothing.
    const isFreed = isGone ? removeBindingsOf(id) : event === 'app_deleted' && removeBindingsOf(appId, 'app');
    if (isFreed) broadcast('map_updated', {});
  });

export function unbindCapability(twinId: string, capabilityKey: string): void {
  removeBinding(twinId, capabilityKey);
  broadcast('map_updated', {});
}
