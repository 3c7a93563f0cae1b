import * as own from '../../models/map/nodes.ts';
import type { NodeContext, NodeContract } from '../../shared/records/map.ts';
import { isTeamId } from '../../shared/rules/tables/teamId.ts';
import { virtualContract, virtualNodeContext } from '../twins/index.ts';

// The one door to nodes, whosever business they belong to.

/** A node with what is around it; null when there is none. */
export const nodeContext = (id: string): NodeContext | null =>
  isTeamId('node', id) ? virtualNodeContext(id) : own.nodeContext(id);

export const getContract = (id: string): NodeContract =>
  isTeamId('node', id) ? virtualContract(id) : own.getContract(id);
