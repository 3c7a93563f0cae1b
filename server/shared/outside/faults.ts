import { Refusal } from '../refusal.ts';
import { CONNECTION_ERROR } from '../rules/messages/connectionError.ts';

type FaultCode =
  | 'SILENT'
  | 'TOO_LARGE'
  | 'NOT_THE_WEB'
  | 'TOO_MANY_REDIRECTS'
  | 'REDIRECT_TO_NOWHERE'
  | 'REDIRECT_ELSEWHERE';

/** Why an exchange was ended from here. What the network or the other side did has the platform's own errors. */
export class OutsideFault extends Error {
  override name = 'OutsideFault';
  readonly code: FaultCode;

  constructor(code: FaultCode, message: string) {
    super(message);
    this.code = code;
  }
}

/** Passes a failure on, in the words that the caller has for the user. */
export function retell(error: unknown, words: Partial<Record<FaultCode, string>>): never {
  const own = error instanceof OutsideFault && words[error.code];
  throw own ? new Refusal(502, own, { cause: error }) : error;
}

/** How `describeFault` says that an address begins with https where it should with http. */
export const NOT_HTTPS = /doesn't speak https/;

/** Says in one sentence why a server could not be reached, or why its answer broke off. */
export function describeFault(error: unknown, host: string): string {
  const { code, message } = rootCause(error);
  if (message.includes('wrong version number')) {
    return `${CONNECTION_ERROR}${host} doesn't speak https, its address begins with http:// (${code})`;
  }
  switch (code) {
    case 'ECONNREFUSED':
      return `${CONNECTION_ERROR}${host} refuses connections (${code})`;
    case 'ENOTFOUND':
    case 'EAI_AGAIN':
      return `${CONNECTION_ERROR}no address was found for ${host} (${code})`;
    case 'ETIMEDOUT':
      return `${CONNECTION_ERROR}${host} can't be reached, the connection timed out (${code})`;
    case 'ECONNRESET':
      return `${CONNECTION_ERROR}the connection to ${host} broke off (${code})`;
    default:
      return `${CONNECTION_ERROR}${host}: ${message}${code ? ` (${code})` : ''}`;
  }
}

/**
 * The status with which a proxy refuses the way to a server. This is for https: to what needs no tunnel, the proxy
 * answers itself.
 */
export function proxyRefusal(error: unknown): number | undefined {
  const { code, statusCode } = rootCause(error);
  return code === 'ERR_PROXY_TUNNEL' ? statusCode : undefined;
}

/** A host with several addresses fails with one error for each of them, and `fetch` wraps every failure. */
export function rootCause(error: unknown): { code?: string; message: string; statusCode?: number } {
  if (error instanceof AggregateError && error.errors.length > 0) return rootCause(error.errors[0]);
  const { cause } = error as Error;
  return cause instanceof Error ? rootCause(cause) : (error as Error);
}
