import type { KnowledgePolicy } from '../../../server/shared/records/map.ts';

/** How much knowledge nodes must have and how much they may look up; the filter says which policies count. */
export function policyCounts<Policy extends Pick<KnowledgePolicy, 'mode'>>(
  policies: Policy[],
  filter: (policy: Policy) => boolean = () => true,
): { required: number; onDemand: number; total: number } {
  const modes = policies.filter(filter).map(({ mode }) => mode);
  const required = modes.filter(mode => mode === 'required').length;
  const onDemand = modes.filter(mode => mode === 'on_demand').length;
  return { required, onDemand, total: required + onDemand };
}
