import type { Express } from 'express';
import { sseClients } from '../events/sse.ts';
import {
  type ComponentName,
  componentLogs,
  currentPhase,
  serverStartTime,
  startupMessages,
  startupPhases,
  systemState,
} from '../lifecycle/systemState.ts';
import { queryRun } from '../models/db.ts';
import type { GatewayStatus, HealthReport, HealthStatus } from '../shared/records/health.ts';

interface Probes {
  /** The names of the registered adapters, connected or not. */
  adapterNames: () => string[];
  /** Throws when the agent runtime can't be used. */
  probeRuntime: () => void;
  gatewayStatus: () => GatewayStatus;
  mailStatus: () => HealthReport['components']['mail'];
  /** What the user should know about damaged files. */
  fileFaults: () => string[];
}

/** A fixed text that callers compare with, not the version of the product. */
const API_VERSION = '0.3.0-refactored';
const DEFAULT_LOG_LIMIT = 20;
const MAX_LOG_LIMIT = 100;

export function setupHealthRoutes(
  app: Express,
  { adapterNames, probeRuntime, gatewayStatus, mailStatus, fileFaults }: Probes,
): void {
  app.get('/health', (_req, res) => {
    res.json({
      ok: true,
      timestamp: new Date().toISOString(),
      version: API_VERSION,
      adapters: adapterNames(),
      sseClients: sseClients.size,
    });
  });

  app.get('/health/detailed', (_req, res) => {
    // The overall status tells what was known before this request; the probes show in the components.
    const known = overallStatus();
    const database = succeeds(() => queryRun('SELECT 1'));
    const runtime = succeeds(probeRuntime);
    systemState.crewai.status = runtime ? 'up' : 'down';
    const mail = mailStatus();
    const files = { faults: fileFaults() };
    const isWhole = runtime && mail.faults.length === 0 && files.faults.length === 0;
    const uptime = Math.floor((Date.now() - serverStartTime) / 1000);
    const answer: HealthReport = {
      status: known === 'healthy' && !isWhole ? 'degraded' : known,
      timestamp: new Date().toISOString(),
      uptime,
      components: {
        backend: {
          status: systemState.backend.status,
          since: new Date(serverStartTime).toISOString(),
          uptime,
        },
        database: { status: database ? 'up' : 'down', connected: database },
        runtime: { status: runtime ? 'up' : 'down', ready: runtime, since: systemState.crewai.since },
        llm_proxy: gatewayStatus(),
        sse: { clients: sseClients.size },
        mail,
        files,
      },
    };
    res.json(answer);
  });

  app.get('/health/startup', (_req, res) => {
    const phase = currentPhase();
    res.json({
      phase,
      phaseName: startupPhases[Math.max(phase, 1) - 1]!.label,
      totalPhases: startupPhases.length,
      ready: phase >= startupPhases.length,
      messages: startupMessages.slice(-10),
    });
  });

  app.get('/health/logs', (req, res) => {
    const limit = Math.min(Number.parseInt(String(req.query.limit), 10) || DEFAULT_LOG_LIMIT, MAX_LOG_LIMIT);
    const newest = (component: ComponentName) => (limit > 0 ? componentLogs[component].slice(-limit) : []);
    const component = String(req.query.component ?? '');
    if (Object.hasOwn(componentLogs, component)) {
      res.json({ component, logs: newest(component as ComponentName) });
    } else {
      res.json({
        logs: { backend: newest('backend'), crewai: newest('crewai'), database: newest('database') },
      });
    }
  });
}

function overallStatus(): HealthStatus {
  if (systemState.database.status !== 'up') return 'unhealthy';
  return systemState.crewai.status === 'up' ? 'healthy' : 'degraded';
}

function succeeds(probe: () => void): boolean {
  try {
    probe();
    return true;
  } catch (error) {
    console.warn('[Health] probe failed:', (error as Error).message);
    return false;
  }
}
