interface ProtocolError extends Error {
  code?: unknown;
  /** The SMTP command that failed. */
  command?: unknown;
  responseCode?: unknown;
  authenticationFailed?: unknown;
}

/** The code of a failure, if it is a plain word that may be shown. */
export function failureCode(error: unknown): string | undefined {
  const { code } = error as ProtocolError;
  return typeof code === 'string' && /^[A-Za-z0-9_-]{1,60}$/.test(code) ? code : undefined;
}

/** Whether the server refused the user name and password, rather than that it couldn't be asked. */
export function isRefusedLogin(error: unknown): boolean {
  const { authenticationFailed, code, command, responseCode } = error as ProtocolError;
  return authenticationFailed === true || code === 'EAUTH' || command === 'AUTH' || responseCode === 535;
}
