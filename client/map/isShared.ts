import type { BusinessEntry } from '../../server/shared/records/map.ts';
import { isTeamId } from '../../server/shared/rules/tables/teamId.ts';

/** A team has it: only its author changes what it is made of. */
export const isShared = ({ id }: BusinessEntry): boolean => isTeamId('business', id);
