import type { BusinessEntry } from '../../../server/shared/records/map.ts';
import type { CapabilityBinding } from '../../../server/shared/records/twinReplica.ts';
import type { ShellCapability } from '../../../server/shared/records/twinShell.ts';
import { businessNodes } from '../../shared/names/businessNodes.ts';

export interface TeamCapability extends ShellCapability {
  nodeName: string;
  binding: CapabilityBinding | null;
}

/** All that can work in a business of the team, each named once. */
export function capabilitiesOf(business: BusinessEntry | undefined): TeamCapability[] {
  const found = new Map<string, TeamCapability>();
  for (const { node } of business ? businessNodes(business) : []) {
    for (const capability of node.capabilities ?? []) {
      if (!found.has(capability.key)) found.set(capability.key, { ...capability, nodeName: node.name });
    }
  }
  return [...found.values()];
}

/** Triggers belong to their author's device. */
export const isBindable = ({ kind }: ShellCapability): boolean => kind !== 'hook';

/** How many still have nobody on this device. */
export const countMissing = (business: BusinessEntry): number =>
  capabilitiesOf(business).filter(capability => isBindable(capability) && !capability.binding).length;
