import type { AppInput } from '../../../../server/shared/records/apps.ts';
import type { MapMount, MountConfig, TableMapping } from '../../../../server/shared/records/map.ts';
import type { BusinessTable } from '../../../../server/shared/records/tables.ts';

/** An app or a workflow that can run for rows of the table, and how it is called. */
export interface DrivingMount extends Pick<MapMount, 'id' | 'item_type' | 'item_id' | 'config_json'> {
  name: string;
  desc?: string;
  color?: string;
  /** False when it has been deleted. */
  available?: boolean;
}

/** An agent on duty, who takes over what a run has made. */
export interface WorkerMount {
  m: Pick<MapMount, 'id' | 'item_id'>;
  name: string;
  label?: string;
  /** False when the agent is gone. */
  available: boolean;
}

/** How the mount worked on the table the last time. */
export function storedMapping(
  { config_json }: Pick<DrivingMount, 'config_json'>,
  table: Pick<BusinessTable, 'id' | 'fields'>,
): TableMapping {
  let config: MountConfig = {};
  try {
    config = JSON.parse(config_json || '{}') ?? {};
  } catch {
    // An unreadable one says nothing.
  }
  const { inputMapping = {}, outputMapping = {} } = config.tables?.[table.id] ?? {};
  return usableMapping({ inputMapping, outputMapping }, table);
}

/** What an app asks for comes from the field of the same name, unless the user has said otherwise. */
export function withLikelyFields(
  { inputMapping, outputMapping }: TableMapping,
  inputs: Pick<AppInput, 'key' | 'label'>[],
  { fields }: Pick<BusinessTable, 'fields'>,
): TableMapping {
  const likely = inputs.map(({ key, label }) => {
    const field = fields.find(({ name }) => name === label || name === key);
    return [key, inputMapping[key] ?? field?.id ?? ''];
  });
  return { inputMapping: Object.fromEntries(likely), outputMapping };
}

/** Without the fields that are gone, and the places that were left empty. */
export function usableMapping(
  { inputMapping, outputMapping }: TableMapping,
  { fields }: Pick<BusinessTable, 'fields'>,
): TableMapping {
  const isField = (id: string) => fields.some(field => field.id === id);
  const outputs = Object.entries(outputMapping).filter(([id, place]) => isField(id) && place.trim());
  return {
    inputMapping: Object.fromEntries(Object.entries(inputMapping).filter(([, id]) => isField(id))),
    outputMapping: Object.fromEntries(outputs),
  };
}
