/*
 * Lists what comes, goes or changes between two releases outside the fields, and blocks removals
 * that would orphan the team's history. The projection tells which tables and capabilities were
 * used. Only these two can raise issues here; businesses, nodes and views just appear among the
 * changes.
 */
import type { ShellDefinition } from '../../records/twinShell.ts';
import type { TwinProjection } from '../../records/twins.ts';
import { blocking, changeOf, differences, type Findings } from './difference.ts';

/** Nothing may go that the team has worked with. */
export function compareStructure(
  current: ShellDefinition,
  next: ShellDefinition,
  projection: TwinProjection,
): Findings {
  // Deleted rows are still in `entities`, so a table whose rows are all deleted counts as used.
  const tablesWithRows = new Set(Object.values(projection.entities).map(({ tableKey }) => tableKey));
  // Requests of any status count, also ended ones. Those without a capability add a null, which
  // matches no key. Responsibilities are stored by capability key, so their keys are enough.
  const usedCapabilities = new Set([
    ...Object.values(projection.requests).map(({ capabilityKey }) => capabilityKey),
    ...Object.keys(projection.responsibilities),
  ]);

  // Kept in variables because the changes and the issues both need them.
  const tables = differences(current.tables, next.tables);
  const capabilities = differences(current.capabilities, next.capabilities);
  const changes = [
    ...differences(current.businesses, next.businesses).map(pair => changeOf('business', pair)),
    ...differences(nodesOf(current), nodesOf(next)).map(pair => changeOf('node', pair)),
    ...tables.map(pair => changeOf('table', pair)),
    ...capabilities.map(pair => changeOf('capability', pair)),
    ...differences(current.views, next.views).map(pair => changeOf('view', pair)),
  ];
  const issues = [
    ...tables
      .filter(({ key, after }) => !after && tablesWithRows.has(key))
      .map(({ key }) => blocking('TABLE_WITH_HISTORY_REMOVED', { objectType: 'table', key })),
    ...capabilities
      .filter(({ key, after }) => !after && usedCapabilities.has(key))
      .map(({ key }) => blocking('CAPABILITY_WITH_HISTORY_REMOVED', { objectType: 'capability', key })),
  ];
  return { changes, issues };
}

/**
 * Puts the nodes of all pipelines into one list, so they are compared by their own key, whatever
 * pipeline they are in.
 */
const nodesOf = ({ businesses = [] }: ShellDefinition) =>
  businesses.flatMap(({ pipelines = [] }) => pipelines.flatMap(({ nodes = [] }) => nodes));
