import { t } from '../../../i18n/index.ts';
import { readMemberIdentity, storeMemberIdentity } from '../../../models/memberIdentity.ts';
import { Lines } from '../../../shared/lines.ts';
import type { PublicReplica } from '../../../shared/records/twinReplica.ts';
import { askCompany } from '../companyRequest.ts';
import { identity, isStill } from '../identity.ts';
import { refreshDefinition } from './freshStart.ts';
import { startAll } from './live.ts';
import { revokeTwin } from './revoke.ts';
import { status, tellMap } from './status.ts';
import { startAfresh } from './sync.ts';
import { changeTwin, getTwin, listTwins } from './twins.ts';

interface TwinList {
  customer?: { id?: string };
  member?: { id: string; userId?: string; name: string; role: string };
  teams?: unknown[];
  twins?: { id: string; name: string; activeReleaseId: string | null; audience?: unknown }[];
  capabilities?: { directUploads?: boolean; directDownloads?: boolean };
}

/** How the company's server takes and gives files, as its last list said. */
export const capabilities = { directUploads: false, directDownloads: false };

/**
 * Opens the businesses that the member may see now, and closes those that are gone from the list. One that can't be
 * loaded doesn't keep the others away; its failure is told in the end.
 */
export const refreshTwins = (): Promise<PublicReplica[]> => lists.run('list', readList);

/** A list that was asked for later may name more. */
const lists = new Lines();

async function readList(): Promise<PublicReplica[]> {
  const member = identity();
  if (!member) return [];
  // The map says so when the login has expired.
  const list = await askCompany<TwinList>(member, 'GET', '/api/twins').finally(tellMap);
  if (!Array.isArray(list.twins)) throw new Error(t('twins.noAnswer'));
  capabilities.directUploads = list.capabilities?.directUploads === true;
  capabilities.directDownloads = list.capabilities?.directDownloads === true;
  if (!isStill(member)) return [];
  keepMember(list);

  const failures: unknown[] = [];
  for (const listed of list.twins) {
    try {
      await loadTwin(listed);
    } catch (error) {
      failures.push(error);
      continue;
    }
    // Somebody else may have registered meanwhile, who may see other businesses.
    if (!isStill(member)) return [];
    const { id, name, audience = null } = listed;
    changeTwin(id, {
      ...{ name, audience, accessState: 'active' },
      customerId: list.customer?.id || member.customerId,
    });
  }
  const seen = new Set(list.twins.map(({ id }) => id));
  for (const { id, accessState } of listTwins()) {
    if (accessState !== 'revoked' && !seen.has(id)) revokeTwin(id);
  }
  startAll();
  tellMap();
  if (failures.length > 0) throw failures[0];
  return status().twins;
}

async function loadTwin({
  id,
  activeReleaseId = null,
}: NonNullable<TwinList['twins']>[number]): Promise<void> {
  const twin = getTwin(id);
  if (!twin) await startAfresh(id);
  else if (twin.activeReleaseId !== activeReleaseId) await refreshDefinition(id);
}

/** The company may know the member better by now. */
function keepMember({ customer, member, teams }: TwinList): void {
  const stored = readMemberIdentity();
  if (!customer?.id || !member || !stored) return;
  storeMemberIdentity({
    ...stored,
    company_id: customer.id,
    customer_id: customer.id,
    member_id: member.id,
    user_id: member.userId || member.id,
    member_name: member.name,
    role: member.role,
    teams_json: JSON.stringify(teams ?? []),
  });
}
