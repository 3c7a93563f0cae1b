/*
 * Manages which documents and libraries a business may use, and which of these each node must know
 * or may look up. A node can only refer to entries of its own business, so an entry has to be
 * added there first and can't be removed while nodes use it. Every check runs before the write,
 * and a node's policies are replaced as a whole list.
 */
import { getBusiness } from '../../../models/map/businesses.ts';
import * as knowledge from '../../../models/map/knowledge.ts';
import { businessOfNode } from '../../../models/map/nodes.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { KnowledgeMode, KnowledgePolicy } from '../../../shared/records/map.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { findDocument } from '../../knowledge/index.ts';
import { gone } from '../gone.ts';
import { changeMap } from './changeMap.ts';
import { refuseUnseen } from './versions.ts';

const MAX_QUERY_CHARS = 500;

/** Puts a document or a library among what a business may use. */
export function addDataRef(
  businessId: string,
  { kind, refId, alias }: { kind: string; refId: string; alias?: string | null },
): string {
  if (!getBusiness(businessId)) throw gone(`business not found: ${businessId}`);
  if (kind !== 'kb' && kind !== 'library') throw new Refusal(400, 'kind must be kb or library');
  if (kind === 'kb' && !findDocument(refId)) throw gone(`kb doc not found: ${refId}`);
  if (kind === 'library' && !knowledge.isLibrary(refId)) {
    throw gone(`library not found: ${refId}`);
  }
  // Kind and refId together make a duplicate; the alias plays no part, so another alias doesn't
  // let the same document in twice.
  if (knowledge.listDataRefs(businessId).some(other => other.kind === kind && other.ref_id === refId)) {
    throw new Refusal(409, '该条目已在数据区', { code: 'DUP_REF' });
  }
  return changeMap(() => knowledge.addDataRef(businessId, { kind, refId, alias }));
}

export function removeDataRef(id: string): void {
  // Removal doesn't cascade: the users are sent along with the refusal, so that the caller can
  // show where the entry has to be taken out first.
  const refs = knowledge.listUsers(id);
  if (refs.length > 0) {
    throw new Refusal(409, `该知识引用仍被 ${refs.length} 个环节使用，请先移除环节配置`, {
      code: 'DATA_REF_IN_USE',
      details: { refs, count: refs.length },
    });
  }
  changeMap(() => knowledge.removeDataRef(id));
}

/** Says what a node must know and may look up; what it had before is forgotten. */
export function replaceNodeKnowledge(nodeId: string, given: unknown, replaces?: unknown): KnowledgePolicy[] {
  const businessId = businessOfNode(nodeId);
  if (!businessId) throw gone('node not found');
  if (!Array.isArray(given)) throw new Refusal(400, 'policies must be an array');
  const pool = knowledge.listDataRefs(businessId).map(({ id }) => id);
  const seen = new Set<string>();
  const policies = given.map(policy => {
    // readPolicy only looks into `seen`. The id is added after the policy has passed, as otherwise
    // each one would count as a duplicate of itself. One bad policy refuses the whole list.
    const read = readPolicy(policy, pool, seen);
    seen.add(read.dataRefId);
    return read;
  });
  // The comparison is with the form that this function returns, so a caller can hand its last
  // result back as `replaces`. A malformed list has been refused with 400 before this point, even
  // if it is outdated too.
  refuseUnseen(knowledge.listNodeKnowledge(nodeId), replaces);
  changeMap(() => knowledge.storeNodeKnowledge(nodeId, policies));
  return knowledge.listNodeKnowledge(nodeId);
}

function readPolicy(given: unknown, pool: string[], seen: Set<string>) {
  const refusal = (text: string) => new Refusal(400, text);
  const { dataRefId, mode, query = null } = isRecord(given) ? given : {};
  if (typeof dataRefId !== 'string' || !dataRefId) throw refusal('dataRefId required');
  if (seen.has(dataRefId)) throw refusal('duplicate knowledge reference');
  if (!pool.includes(dataRefId)) throw refusal('knowledge reference must belong to the node business');
  if (mode !== 'required' && mode !== 'on_demand') throw refusal('mode must be required or on_demand');
  if (query !== null && typeof query !== 'string') throw refusal('query must be a string');
  // The length counts after trimming: 500 characters with blanks around them pass, 501 don't. A
  // query of blanks alone is stored as null, like a missing one.
  const words = query?.trim() ?? '';
  if (words.length > MAX_QUERY_CHARS) throw refusal(`query must be at most ${MAX_QUERY_CHARS} characters`);
  return { dataRefId, mode: mode as KnowledgeMode, query: words || null };
}
