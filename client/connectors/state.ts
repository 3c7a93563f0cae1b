import type { ConnectorStatus } from '../../server/shared/records/connectors.ts';

const isFeishu = ({ id }: ConnectorStatus) => id === 'feishu';

export const hasBot = ({ botStatus, authStatus }: ConnectorStatus): boolean =>
  botStatus ? botStatus === 'authorized' : authStatus === 'configured' || authStatus === 'authorized';

export const hasUser = ({ userStatus, authStatus }: ConnectorStatus): boolean =>
  (userStatus ?? authStatus) === 'authorized';

/** A login that has reported an error goes on only when the user begins it again. */
export const isStuck = ({ loginStatus, lastError }: ConnectorStatus): boolean =>
  loginStatus === 'waiting' && Boolean(lastError);

/** The word beside the connector's name, and its colour. */
export function lookOf(connector: ConnectorStatus): { text: string; badge: string } {
  const { status, loginStatus, authStatus } = connector;
  const badge = status === 'running' ? 'badge--ok' : status === 'degraded' ? 'badge--warn' : '';
  if (isStuck(connector)) return { text: 'degraded', badge: 'badge--warn' };
  if (loginStatus === 'waiting') return { text: 'waiting', badge };
  if (status !== 'stopped') return { text: status, badge };
  return { text: authStatus === 'authorized' ? 'stopped' : authStatus || 'unauthorized', badge };
}

export type MainAction =
  | 'waiting'
  | 'install'
  | 'restartAuthorization'
  | 'connectFeishu'
  | 'loginFeishuUser'
  | 'connect'
  | 'disable'
  | 'enable';

/** What the user most likely wants next; its name is that of its text. */
export function mainActionOf(connector: ConnectorStatus): MainAction {
  if (connector.loginStatus === 'waiting' && !isStuck(connector)) return 'waiting';
  if (connector.cliVersions && !connector.cliVersions.current) return 'install';
  if (isStuck(connector)) return 'restartAuthorization';
  if (isFeishu(connector) && !hasBot(connector)) return 'connectFeishu';
  if (isFeishu(connector) && !hasUser(connector)) return 'loginFeishuUser';
  if (connector.authStatus !== 'authorized') return 'connect';
  return connector.enabled ? 'disable' : 'enable';
}

/** Whether there is anything to disconnect. */
export function isConnected(connector: ConnectorStatus): boolean {
  const { enabled, authStatus, accountLabel, lastError } = connector;
  // Whoever doesn't want to renew a login that has ended can do without the connector.
  if (enabled || authStatus === 'authorized') return true;
  return isFeishu(connector) && Boolean(authStatus === 'configured' || accountLabel || lastError);
}
