/** A model that the company offers and pays for. Prices are points for 1000 tokens. */
export interface OfficialModel {
  /** Its name in the company's books. */
  model: string;
  /** What the vendor knows it by. */
  endpoint_id: string;
  display_name?: string;
  input_price?: number | null;
  output_price?: number | null;
}

/** What the company server says of one of its keys. Points of today are those of the UTC day. */
export interface OfficialKeyRecord {
  /** The last characters of the key, by which everybody but its owner knows it. */
  key_hint?: string;
  balance_available?: number;
  /** 0 means none. */
  daily_limit?: number;
  daily_used?: number;
  /** The UTC day on which it said so, such as 2027-01-31. */
  told_on?: string;
  blocked?: boolean;
  /** A code, such as `employee_disabled`. */
  blocked_reason?: string | null;
  /** ISO 8601. */
  expires_at?: string | null;
}

interface ChannelState {
  /** The company has the channel on. */
  enabled: boolean;
  /** The company server has said so itself. */
  confirmed: boolean;
  recharge_enabled: boolean;
  billing_mode: string;
  /** Models can be used while it is `active`. */
  billing_status: string;
  models: OfficialModel[];
  last_sync_at: string | null;
  /** The last exchange with the company server has failed; `sync_error` says how. */
  token_unavailable: boolean;
  error: string | null;
  sync_error: string | null;
}

/** The official model channel as the company server last described it. */
export interface OfficialChannelSnapshot extends ChannelState {
  keys: OfficialKeyRecord[];
}

/** What is left to use, with what the company server hasn't heard of yet taken into account. */
export interface OfficialQuota {
  balance_available: number;
  daily_limit: number;
  daily_used: number;
  blocked: boolean;
  blocked_reason: string | null;
  expires_at: string | null;
}

/** The answer of `GET /api/token/status`, under `token`. */
export interface OfficialChannelStatus extends ChannelState {
  /** A key is installed here. */
  bound: boolean;
  key_hint: string | null;
  quota: OfficialQuota | null;
  /** Reports and finished calls that the company server hasn't confirmed. */
  unacknowledged: number;
  /** A report has been open for so long that its key can't be used until the company server has decided on it. */
  reconciliation_required: boolean;
}
