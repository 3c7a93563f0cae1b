import type { TeamMember } from '../../../server/shared/records/twinReplica.ts';
import type { TwinResponsibility } from '../../../server/shared/records/twins.ts';

/** Whose device does by itself what is asked of a capability. It counts once the device's own member has said so, too. */
export function dutyState(duty: TwinResponsibility | undefined, member: TeamMember) {
  if (!duty) return 'noResponsibility';
  if (duty.memberId !== member.memberId || duty.instanceId !== member.instanceId) return 'otherDevice';
  return duty.assignedBy.memberId === member.memberId ? 'thisDevice' : 'givenDevice';
}
