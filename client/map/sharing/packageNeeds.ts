import type {
  BindingTarget,
  MapPackagePreview,
  PendingBinding,
} from '../../../server/shared/records/mapPackages.ts';
import { ROWS_WATCHED, TABLE_WATCHED } from '../../../server/shared/rules/messages/agentPrompts.ts';

/** What somebody here has to choose for the business, with all that can be chosen. */
export interface Need {
  key: string;
  name: string;
  kind: BindingTarget['kind'];
  isKnowledge: boolean;
  /** The business comes without it when nothing is chosen: triggers belong to their author's computer. */
  isOptional: boolean;
  targets: BindingTarget[];
  /** Two needs of one place take different targets. */
  place: string;
}

const kindOf = (binding: PendingBinding): BindingTarget['kind'] =>
  binding.kind === 'capability' ? binding.capabilityKind : binding.dataKind;

/** Older packages name triggers that the workbench makes itself for whoever is on duty. */
const isMadeHere = ({ name }: PendingBinding): boolean =>
  Boolean(ROWS_WATCHED.read(name) ?? TABLE_WATCHED.read(name));

export const needsOf = (preview: MapPackagePreview): Need[] =>
  preview.pendingBindings.flatMap(binding => {
    const kind = kindOf(binding);
    if (kind === 'hook' && isMadeHere(binding)) return [];
    const isKnowledge = binding.kind === 'data_ref';
    const offered = isKnowledge ? preview.localDataRefs : preview.localCapabilities;
    return {
      ...{ key: binding.key, name: binding.name, kind, isKnowledge, isOptional: kind === 'hook' },
      targets: offered.filter(target => target.kind === kind),
      place: `${isKnowledge ? 'knowledge' : binding.nodeKey}/${kind}`,
    };
  });

/** Who is woken by itself, and by which tables: agents on duty at a node follow all that belong to it. */
export function wokenAgents(
  { pendingBindings, localCapabilities, release }: MapPackagePreview,
  choices: Record<string, string>,
): { name: string; tables: string[] }[] {
  const woken = new Map<string, Set<string>>();
  for (const binding of pendingBindings) {
    if (binding.kind !== 'capability' || binding.capabilityKind !== 'agent') continue;
    const id = choices[binding.key] ?? '';
    const tables = (release.definition.tables ?? []).filter(({ nodeKey }) => nodeKey === binding.nodeKey);
    const known = woken.get(id) ?? [];
    if (tables.length > 0) woken.set(id, new Set([...known, ...tables.map(({ name }) => name)]));
  }
  const nameOf = (id: string) =>
    localCapabilities.find(target => target.kind === 'agent' && target.id === id)?.name ?? id;
  return [...woken].map(([id, tables]) => ({ name: nameOf(id), tables: [...tables] }));
}

/** The need that has the same target already, by the key of each that comes too late. */
export function findTwice(needs: Need[], choices: Record<string, string>): Map<string, Need> {
  const taken = new Map<string, Need>();
  const twice = new Map<string, Need>();
  for (const need of needs) {
    const target = choices[need.key];
    if (!target) continue;
    const first = taken.get(`${need.place}/${target}`);
    if (first) twice.set(need.key, first);
    else taken.set(`${need.place}/${target}`, need);
  }
  return twice;
}
