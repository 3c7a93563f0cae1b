/*
 * Builds the 409 refusal for changes to a team shell, without throwing it.
 */
import { Refusal } from '../../shared/refusal.ts';

export const refuseTeamShell = (): Refusal =>
  new Refusal(409, '团队业务孪生的结构由作者通过新版壳发布；本机只能修改生产事实和本地能力绑定', {
    code: 'TEAM_SHELL_READ_ONLY',
  });
