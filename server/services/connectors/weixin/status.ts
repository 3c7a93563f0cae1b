import type { ConnectorStatus } from '../../../shared/records/connectors.ts';
import { safeError } from '../safeError.ts';
import { nextTelling } from '../tellings.ts';
import type { WeixinLogin } from './login.ts';
import { askedIn, connectionFault, isVisible, type WeixinSettings, type WeixinState } from './records.ts';

interface Parts {
  settings: WeixinSettings;
  state: WeixinState;
  login: WeixinLogin;
  /** Why the connector's own files can't be used. */
  fault: string | null;
  isRunning: boolean;
}

/** What the connector says of itself. What went wrong with single messages is told in the queue. */
export function describe({ settings, state, login, fault, isRunning }: Parts): ConnectorStatus {
  const { enabled, agents, allowFrom } = settings;
  const { bindings, deadLetters } = state;
  const down = connectionFault(state);
  const isWaiting = login.isPending();
  // What fails with the old login says nothing about the new one, whose code is shown.
  const lastError = fault ?? (down && !isWaiting ? safeError(down) : null);
  const credentials = login.credentials();
  const isAuthorized = credentials !== null && !down?.isLoggedOut;
  const pending = askedIn(state);
  const letters = Object.values(deadLetters).filter(isVisible).length;
  return {
    id: 'weixin',
    type: 'weixin',
    toldAt: nextTelling(),
    enabled,
    status: isRunning && !down ? 'running' : lastError ? 'degraded' : 'stopped',
    authStatus: isAuthorized ? 'authorized' : isWaiting ? 'waiting' : 'unauthorized',
    loginStatus: isWaiting ? 'waiting' : isAuthorized ? 'connected' : 'idle',
    accountLabel: credentials?.ilink_bot_id ?? null,
    agents,
    bindings,
    allowFrom,
    queueCounts: { pending: pending.length, deadLetters: letters },
    undecided: letters + pending.filter(([, { blocked }]) => blocked).length,
    capabilities: { qrLogin: true, inboundAutoRouting: true, proactiveSend: true, recovery: true },
    lastError,
    wantsLoginCode: login.wantsDigits,
  };
}
