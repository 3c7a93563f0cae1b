import type { ConnectorStatus } from '../../../shared/records/connectors.ts';
import { safeError } from '../safeError.ts';
import { nextTelling } from '../tellings.ts';
import type { WeixinLogin } from './login.ts';
import { askedIn, isVisible, type WeixinSettings, type WeixinState } from './records.ts';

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
  const { bindings, deadLetters, lastError: stored } = state;
  const isConnection = stored && (stored.source ?? 'poll') === 'poll';
  const lastError = fault ?? (isConnection ? safeError(stored) : null);
  const credentials = login.credentials();
  const isAuthorized = credentials !== null && !stored?.isLoggedOut;
  const isWaiting = login.isPending();
  return {
    id: 'weixin',
    type: 'weixin',
    toldAt: nextTelling(),
    enabled,
    status: isRunning && !stored?.isLoggedOut ? 'running' : lastError ? 'degraded' : 'stopped',
    authStatus: isAuthorized ? 'authorized' : isWaiting ? 'waiting' : 'unauthorized',
    loginStatus: isAuthorized ? 'connected' : isWaiting ? 'waiting' : 'idle',
    accountLabel: credentials?.ilink_bot_id ?? null,
    agents,
    bindings,
    allowFrom,
    queueCounts: {
      pending: askedIn(state).length,
      deadLetters: Object.values(deadLetters).filter(isVisible).length,
    },
    capabilities: { qrLogin: true, inboundAutoRouting: true, proactiveSend: true, recovery: true },
    lastError,
    wantsLoginCode: login.wantsDigits,
  };
}
