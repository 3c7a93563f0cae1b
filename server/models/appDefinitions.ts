import { queryAll, queryRun } from './db.ts';

/** An agent, card or crew that a mini app has brought with it. */
export interface AppDefinition {
  kind: 'agent' | 'card' | 'crew';
  /** What it is called in the packages of the app, */
  packedId: string;
  /** and here. */
  id: string;
  /** Names its content as it came: with another one, somebody has changed it since. */
  revision: string;
}

/** They stay when the app is deleted, as its data does. */
export const listAppDefinitions = (appId: string): AppDefinition[] =>
  queryAll<AppDefinition>(
    'SELECT kind, packed_id AS packedId, id, revision FROM app_definitions WHERE app_id = ?',
    [appId],
  );

export function storeAppDefinitions(appId: string, definitions: AppDefinition[]): void {
  for (const { kind, packedId, id, revision } of definitions) {
    queryRun(
      'INSERT OR REPLACE INTO app_definitions (app_id, kind, packed_id, id, revision) VALUES (?, ?, ?, ?, ?)',
      [appId, kind, packedId, id, revision],
    );
  }
}
