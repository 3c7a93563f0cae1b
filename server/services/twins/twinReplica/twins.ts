import { listFactsAfter } from '../../../models/twins/facts.ts';
import {
  changeReplica,
  listReplicaIds,
  type ReplicaRecord,
  readReplica,
} from '../../../models/twins/replicas.ts';
import { afterCommit } from '../../../shared/afterCommit.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { PublicReplica } from '../../../shared/records/twinReplica.ts';
import type { ShellRelease } from '../../../shared/records/twinShell.ts';
import { canonicalStringify } from '../../../shared/twinProtocol/index.ts';
import { TwinRecords } from './records.ts';

/** This device's copy of a business that a team shares. It is read from the database once, and then kept up to date. */
export interface Twin {
  readonly id: string;
  readonly shellId: string;
  companyId: string;
  customerId: string;
  name: string;
  activeReleaseId: string | null;
  shell: ShellRelease | null;
  audience: unknown;
  accessState: PublicReplica['accessState'];
  readonly records: TwinRecords;
  /** The last fact in the state that is stored. */
  storedSeq: number;
  /** Of this run of the backend. */
  lastSyncAt: string | null;
  lastError: string | null;
}

let twins: Map<string, Twin> | null = null;

/** The oldest first. One that can't be read is left out, as if it weren't there; the company has it still. */
export const listTwins = (): Twin[] => [...load().values()];

/** What each of them shows. A release that can't be shown takes nothing else away: a colleague has made it. */
export function readTwins<Shown>(show: (twin: Twin) => Shown[]): Shown[] {
  return listTwins().flatMap(twin => {
    try {
      return show(twin);
    } catch (error) {
      console.warn(`[Twins] The release of ${twin.id} can't be shown:`, messageOf(error));
      return [];
    }
  });
}

export const getTwin = (id: string): Twin | null => load().get(id) ?? null;

export function requireTwin(id: string): Twin {
  const twin = getTwin(id);
  if (!twin) throw new Error(`team twin not found: ${id}`);
  return twin;
}

function load(): Map<string, Twin> {
  if (twins) return twins;
  twins = new Map();
  for (const id of listReplicaIds()) {
    try {
      twins.set(id, asTwin(readReplica(id)!));
    } catch (error) {
      console.warn(`[Twins] The copy of ${id} can't be read:`, messageOf(error));
    }
  }
  return twins;
}

function asTwin(stored: ReplicaRecord): Twin {
  const records = new TwinRecords(JSON.parse(stored.projection_json));
  const storedSeq = records.seq;
  takeStoredFacts(stored.twin_id, records);
  return {
    id: stored.twin_id,
    shellId: stored.shell_id,
    companyId: stored.company_id,
    customerId: stored.customer_id || stored.company_id,
    name: stored.name,
    activeReleaseId: stored.active_release_id,
    shell: stored.shell_json ? JSON.parse(stored.shell_json) : null,
    audience: stored.audience_json ? JSON.parse(stored.audience_json) : null,
    accessState: stored.access_state === 'revoked' ? 'revoked' : 'active',
    records,
    storedSeq,
    lastSyncAt: null,
    lastError: null,
  };
}

/** The state is stored less often than the facts. What can't be read of these is fetched again. */
function takeStoredFacts(id: string, records: TwinRecords): void {
  try {
    for (const fact of listFactsAfter(id, records.seq)) records.apply(fact);
  } catch (error) {
    console.warn(`[Twins] The facts of ${id} can't be read behind ${records.seq}:`, messageOf(error));
  }
}

/** Puts a copy that was just stored into the place of the one before it. */
export function keepTwin(twin: Twin): void {
  load().set(twin.id, twin);
}

type Changes = Partial<
  Pick<Twin, 'companyId' | 'customerId' | 'name' | 'activeReleaseId' | 'shell' | 'audience' | 'accessState'>
>;

export function changeTwin(id: string, changes: Changes): void {
  const { shell, audience } = changes;
  changeReplica(id, {
    company_id: changes.companyId,
    customer_id: changes.customerId,
    name: changes.name,
    active_release_id: changes.activeReleaseId,
    shell_json: shell === undefined ? undefined : textOf(shell),
    audience_json: audience === undefined ? undefined : textOf(audience),
    access_state: changes.accessState,
  });
  afterCommit(() => Object.assign(requireTwin(id), changes));
}

/** As it is stored; null for nothing. */
export const textOf = (value: unknown): string | null => (value ? canonicalStringify(value) : null);
