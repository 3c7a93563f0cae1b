/** What breaks a rule that all devices and the company's server share; the code says which. */
export class TwinProtocolError extends Error {
  override name = 'TwinProtocolError';
  readonly code: string;

  constructor(code: string, message = code) {
    super(message);
    this.code = code;
  }
}

export function fail(code: string): never {
  throw new TwinProtocolError(code);
}
