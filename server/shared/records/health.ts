export type HealthStatus = 'healthy' | 'degraded' | 'unhealthy';

/** The model gateway starts when somebody needs it. */
export interface GatewayStatus {
  status: 'up' | 'standby';
  port: number | null;
  modelCount: number | null;
  /** Calls under way. */
  inflight: number;
  /** Gateways with older models that still have calls to finish. */
  retiring: number;
}

/** The answer of `GET /health/detailed`; times are ISO 8601, and how long something has run is in seconds. */
export interface HealthReport {
  status: HealthStatus;
  timestamp: string;
  uptime: number;
  components: {
    backend: { status: 'starting' | 'up' | 'shutting_down'; since: string; uptime: number };
    database: { status: 'up' | 'down'; connected: boolean };
    /** `since` is when it was last reported as connected. */
    runtime: { status: 'up' | 'down'; ready: boolean; since: string | null };
    llm_proxy: GatewayStatus;
    sse: { clients: number };
    /** What the user should know about the mail, in sentences. */
    mail: { status: 'up' | 'down'; faults: string[] };
    /** The same about settings, cards and agents whose files can't be read. */
    files: { faults: string[] };
  };
}
