/*
 * Matches the capabilities and data references of a checked package with things that exist on this
 * workbench. Each list is walked once: the user's choice is looked up by the package's key, its
 * target is checked to exist, and a Targets collects the id while refusing the same target twice
 * in one place. The first problem throws, so the maps come back whole or not at all.
 */
import { getHook } from '../../../../models/hooks.ts';
import { getJob } from '../../../../models/job.ts';
import { isLibrary } from '../../../../models/map/knowledge.ts';
import { isRecord } from '../../../../shared/isRecord.ts';
import type { MapDataRef, MountType } from '../../../../shared/records/map.ts';
import { Refusal } from '../../../../shared/refusal.ts';
import { parseAgentMd } from '../../../../storage/personas/index.ts';
import { findDocument } from '../../../knowledge/index.ts';
import type { CheckedDefinition } from './checkDefinition.ts';

/** The ids of what is used here, by the keys of the package. */
export interface Bindings {
  capabilities: Map<string, string>;
  dataRefs: Map<string, string>;
}

interface Choices {
  capabilityBindings?: unknown;
  dataRefBindings?: unknown;
}

/**
 * Reads own members only. The keys come from the package, and one such as "constructor" would
 * otherwise find something inherited by every object.
 */
const memberOf = (value: unknown, name: string): unknown =>
  isRecord(value) && Object.hasOwn(value, name) ? value[name] : undefined;

/** What the user has chosen of this workbench for a business from elsewhere. What is missing, gone or double is refused. */
export function readBindings(
  { capabilities, dataRefs }: CheckedDefinition,
  { capabilityBindings, dataRefBindings }: Choices,
): Bindings {
  const workers = new Targets();
  for (const { key, kind, name, nodeKey } of capabilities) {
    const chosen = memberOf(capabilityBindings, key);
    const id = memberOf(chosen, 'itemId');
    // Triggers belong to their author's computer: without another one here, the business does without it.
    if (kind === 'hook' && !id) continue;
    // The chosen item must be of the kind that the package declares, so an agent can't stand in
    // for a workflow. A hook with an id is held to this too.
    if (typeof id !== 'string' || !id || memberOf(chosen, 'itemType') !== kind) {
      throw new Refusal(409, `请为能力「${name}」选择本机 ${kind}`, {
        code: 'CAPABILITY_BINDING_REQUIRED',
        details: { key, name },
      });
    }
    if (!isWorker(kind, id)) throw missing({ key, name }, `能力「${name}」选择的本机目标不存在`);
    // The node is part of the place: one workflow may serve two nodes, but not the same node
    // twice.
    workers.add({ key, name, id, place: `${nodeKey}/${kind}/${id}` });
  }
  const sources = new Targets();
  for (const { key, kind, name } of dataRefs) {
    const id = memberOf(dataRefBindings, key);
    if (typeof id !== 'string' || !id) throw missing({ key, name }, `请为知识引用「${name}」选择本机目标`);
    if (!isSource(kind, id)) throw missing({ key, name }, `知识引用「${name}」选择的本机目标不存在`);
    // No node is part of this place, so a document or library can stand behind one data reference
    // in the whole business.
    sources.add({ key, name, id, place: `${kind}/${id}` });
  }
  return { capabilities: workers.ids, dataRefs: sources.ids };
}

const missing = (details: { key: string; name: string }, message: string) =>
  new Refusal(400, message, { code: 'BINDING_TARGET_MISSING', details });

function isWorker(kind: MountType, id: string): boolean {
  // Agents are looked up by their persona file, hooks and the remaining kinds, app and workflow,
  // by their records.
  if (kind === 'agent') return parseAgentMd(id) !== null;
  return (kind === 'hook' ? getHook(id) : getJob(id)) !== null;
}

const isSource = (kind: MapDataRef['kind'], id: string): boolean =>
  kind === 'library' ? isLibrary(id) : findDocument(id) !== null;

/** Each has its place in the business once. */
class Targets {
  readonly ids = new Map<string, string>();
  readonly #names = new Map<string, string>();

  /**
   * Remembers the name that took a place first, so that the refusal can tell the user both. Ids
   * are kept by package key, which is how insertBusiness asks for them.
   */
  add({ key, name, id, place }: Record<'key' | 'name' | 'id' | 'place', string>): void {
    const other = this.#names.get(place);
    if (other !== undefined) {
      throw new Refusal(400, `「${other}」和「${name}」选择了同一个本机目标`, {
        code: 'BINDING_TARGET_TWICE',
        details: { key, name, first: other },
      });
    }
    this.#names.set(place, name);
    this.ids.set(key, id);
  }
}
