import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestBackend } from './backend.ts';

/** Prepares a data directory whose user sees the business map. */
export function showMap(dataDir: string): void {
  const folder = join(dataDir, 'config');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'app.json'), JSON.stringify({ features: { businessMap: true } }));
}

/** Calls the routes of the business map; answers their JSON, whatever its status. */
export const mapCalls =
  (backend: TestBackend) =>
  (call: string, body?: object): Promise<any> => {
    const [method, path] = call.split(' ') as [string, string];
    return backend.json(`/api/map${path}`, { method, body });
  };

/** A business with one pipeline of nodes; answers the ids of the nodes. */
export async function addNodes(backend: TestBackend, ...names: string[]): Promise<string[]> {
  const call = mapCalls(backend);
  const { id: businessId } = await call('POST /businesses', { name: `Business of ${names}` });
  const { id: pipelineId } = await call('POST /pipelines', { businessId, name: 'Line' });
  const nodes: string[] = [];
  for (const name of names) nodes.push((await call('POST /nodes', { pipelineId, name })).id);
  return nodes;
}

/** A table at a node; answers its id and those of its fields by name. */
export async function addTable(backend: TestBackend, nodeId: string, name: string, fields: object[]) {
  const call = mapCalls(backend);
  const { id } = await call('POST /tables', { nodeId, name, fields });
  const { table } = await call(`GET /tables/${id}`);
  const ids: Record<string, string> = Object.fromEntries(
    table.fields.map((field: any) => [field.name, field.id]),
  );
  return { id: id as string, ids };
}
