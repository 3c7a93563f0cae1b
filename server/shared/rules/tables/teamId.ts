/** What the businesses that a company's team shares are made of; their ids hold what they name, `<twin>:table:<key>`. */
export type TeamKind = 'business' | 'pipeline' | 'node' | 'link' | 'binding' | 'table' | 'field' | 'row';

/** What only the author of a shared business changes. */
const STRUCTURE: TeamKind[] = ['business', 'pipeline', 'node', 'link', 'binding'];

export const teamId = (twinId: string, kind: TeamKind, ...keys: string[]): string =>
  [twinId, kind, ...keys].join(':');

/** The twin that an id of this kind belongs to, and the keys of what it names; null if it is no such id. */
export function readTeamId(kind: TeamKind, id: unknown): { twinId: string; keys: string[] } | null {
  if (typeof id !== 'string') return null;
  const [twinId, found, ...keys] = id.split(':');
  return twinId && found === kind && keys.length > 0 && keys.every(Boolean) ? { twinId, keys } : null;
}

export const isTeamId = (kind: TeamKind, id: unknown): boolean => readTeamId(kind, id) !== null;

/** Whether a text holds the id of something that only the author of a shared business changes. */
export const namesTeamStructure = (text: string): boolean =>
  STRUCTURE.some(kind => text.includes(`:${kind}:`));
