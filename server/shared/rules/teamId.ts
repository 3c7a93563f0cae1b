/** What the businesses that a company's team shares are made of; their ids hold what they name, `<twin>:table:<key>`. */
type TeamKind = 'business' | 'pipeline' | 'node' | 'link' | 'binding' | 'table' | 'field' | 'row';

/** What only the author of a shared business changes. */
const STRUCTURE: TeamKind[] = ['business', 'pipeline', 'node', 'link', 'binding'];

export function isTeamId(kind: TeamKind, id: unknown): boolean {
  if (typeof id !== 'string') return false;
  const [twin, found, ...keys] = id.split(':');
  return Boolean(twin) && found === kind && keys.length > 0 && keys.every(Boolean);
}

/** Whether a text holds the id of something that only the author of a shared business changes. */
export const namesTeamStructure = (text: string): boolean =>
  STRUCTURE.some(kind => text.includes(`:${kind}:`));
