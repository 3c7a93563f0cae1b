/*
 * Flattens what a shell definition declares into one list of plain records for the package
 * manifest: capabilities, then data references, then the declared external dependencies just as
 * they are. Lists that the definition leaves out count as empty.
 */
import type { ShellDefinition } from '../../../shared/records/twinShell.ts';

/** What a business needs of the workbench that it comes to. */
export interface MapDependencies {
  bundled: { apps: [] };
  external: Record<string, unknown>[];
}

/**
 * Since kind here tells the sorts of dependency apart, a capability's own kind moves to
 * capabilityKind and a data reference's to dataKind.
 */
export function dependenciesFor(definition: ShellDefinition): MapDependencies {
  const { capabilities = [], dataRefs = [], externalDependencies = [] } = definition;
  return {
    bundled: { apps: [] },
    external: [
      ...capabilities.map(({ key, kind, name, nodeKey }) => ({
        kind: 'capability',
        key,
        capabilityKind: kind,
        name,
        nodeKey: nodeKey ?? null,
        required: true,
        packageType: kind === 'app' || kind === 'workflow' ? 'vnxapp' : null,
      })),
      ...dataRefs.map(({ key, kind, name }) => ({
        kind: 'data_ref',
        key,
        dataKind: kind,
        name: name ?? key,
        required: true,
      })),
      ...externalDependencies,
    ],
  };
}
