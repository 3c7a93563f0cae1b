import type { MapTree } from '../../shared/records/map.ts';
import { Refusal } from '../../shared/refusal.ts';

/**
 * The businesses that a company's team shares, which the map shows behind the user's own. Until this device keeps copies
 * of them there are none, and nothing to send.
 */
export const teamTree = (): MapTree => ({ businesses: [], links: [] });

export const refuseTeamShell = (): Refusal =>
  new Refusal(409, '团队业务孪生的结构由作者通过新版壳发布；本机只能修改生产事实和本地能力绑定', {
    code: 'TEAM_SHELL_READ_ONLY',
  });
