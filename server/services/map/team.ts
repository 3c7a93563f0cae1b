import type { MapTree } from '../../shared/records/map.ts';
import { Refusal } from '../../shared/refusal.ts';

/**
 * Businesses that the members of a company share: their ids hold what they name, `<twin>:table:<key>`. Until this device
 * keeps copies of them, there is nothing behind such an id, and nothing to send.
 */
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

export const refuseTeamShell = (): Refusal =>
  new Refusal(409, '团队业务孪生的结构由作者通过新版壳发布；本机只能修改生产事实和本地能力绑定', {
    code: 'TEAM_SHELL_READ_ONLY',
  });

/** The shared businesses, which the map shows behind the user's own. */
export const teamTree = (): MapTree => ({ businesses: [], links: [] });
