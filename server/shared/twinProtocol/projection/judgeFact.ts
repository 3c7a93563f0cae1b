import type { AcceptedFact, TwinProjection } from '../../records/twins.ts';
import { judgeExecution } from './executions.ts';
import { judgeResource } from './resources.ts';
import { judgeRow } from './rows.ts';

export type Collection = 'entities' | 'requests' | 'claims' | 'responsibilities' | 'knowledge' | 'artifacts';

export type RecordIn<Of extends Collection> = TwinProjection[Of][string];

/** Looks up what is there before the fact. */
export type TwinState = <Of extends Collection>(collection: Of, key: string) => RecordIn<Of> | undefined;

/** A record as it stands after a fact; without one it is gone. */
export type RecordChange = {
  [Of in Collection]: { collection: Of; key: string; record?: RecordIn<Of> };
}[Collection];

/** What a fact changes, or the reason why it can't be. Only the times at which the server got facts count here. */
export function judgeFact(state: TwinState, fact: AcceptedFact): RecordChange[] {
  switch (fact.type) {
    case 'row.created':
    case 'row.values_updated':
    case 'row.transitioned':
    case 'row.deleted':
      return judgeRow(state, fact);
    case 'execution.requested':
    case 'execution.claimed':
    case 'execution.completed':
    case 'execution.failed':
    case 'execution.cancelled':
      return judgeExecution(state, fact);
    case 'knowledge.published':
    case 'knowledge.revised':
    case 'knowledge.withdrawn':
    case 'artifact.published':
    case 'artifact.withdrawn':
      return judgeResource(state, fact);
    case 'responsibility.assigned': {
      const { capabilityKey, memberId, instanceId } = fact.payload;
      const assigned = { assignedBy: fact.actor, assignedAt: fact.receivedAt };
      const record = { capabilityKey, memberId, instanceId, ...assigned };
      return [{ collection: 'responsibilities', key: capabilityKey, record }];
    }
    case 'shell.activated':
      return [];
  }
}
