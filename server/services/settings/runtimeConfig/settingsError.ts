interface Details {
  /** Tells clients what to offer, where the status alone doesn't. */
  code?: string;
  /** Clients look for some of the messages under `detail`. */
  isDetail?: boolean;
}

/** A change that was refused; the message is meant for the user. */
export class SettingsError extends Error {
  readonly status: number;
  readonly code?: string;
  readonly isDetail: boolean;

  constructor(status: number, message: string, { code, isDetail = false }: Details = {}) {
    super(message);
    this.status = status;
    this.code = code;
    this.isDetail = isDetail;
  }
}
