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
  const isWaiting = login.isPending();
  // A new login is the way out of one that has ended.
  const isShown = isConnection && !(isWaiting && stored.isLoggedOut);
  const lastError = fault ?? (isShown ? safeError(stored) : null);
  const credentials = login.credentials();
  const isAuthorized = credentials !== null && !stored?.isLoggedOut;
  const pending = askedIn(state);
  const letters = Object.values(deadLetters).filter(isVisible).length;
  return {
    id: 'weixin',
    type: 'weixin',
    toldAt: nextTelling(),
    enabled,
    status: isRunning && !stored?.isLoggedOut ? 'running' : lastError ? 'degraded' : 'stopped',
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
