/**
 * Holds in memory how the start is getting on and how the backend's components are. Other modules
 * set the statuses on the shared `systemState` object directly, while the phase changes through
 * `setPhase` alone. Messages go through `logStartup` or `logComponent` into short lists that drop
 * their oldest entries; only those of the start are printed as well.
 */
export type LogLevel = 'info' | 'warn' | 'error';
export type ComponentName = 'backend' | 'crewai' | 'database';

interface LogEntry {
  time: string;
  level: LogLevel;
  message: string;
}

const MAX_STARTUP_MESSAGES = 50;
const MAX_COMPONENT_LOGS = 100;

export const serverStartTime = Date.now();

export const systemState = {
  backend: { status: 'starting' as 'starting' | 'up' | 'shutting_down', since: serverStartTime },
  database: { status: 'unknown' as 'unknown' | 'up' | 'down' },
  /** The built-in agent runtime. */
  crewai: {
    status: 'unknown' as 'unknown' | 'up' | 'down',
    port: null as number | null,
    pid: null as number | null,
    since: null as string | null,
  },
};

export const startupPhases = [
  { id: 1, name: 'Prerequisites', label: '环境检查' },
  { id: 2, name: 'Database', label: '数据库初始化' },
  { id: 3, name: 'HTTPServer', label: 'HTTP 服务启动' },
  { id: 4, name: 'CrewAI', label: 'AI 子系统启动' },
  { id: 5, name: 'Ready', label: '系统就绪' },
] as const;

/**
 * 0 until the first `setPhase`; the ids in `startupPhases` begin at 1.
 */
let phase = 0;
export const startupMessages: LogEntry[] = [];
export const componentLogs: Record<ComponentName, LogEntry[]> = { backend: [], crewai: [], database: [] };

export const currentPhase = (): number => phase;

/**
 * Without a message the phase changes silently.
 */
export function setPhase(phaseId: number, message?: string): void {
  phase = phaseId;
  if (message) logStartup('info', message);
}

export function logStartup(level: LogLevel, message: string): void {
  keep(startupMessages, MAX_STARTUP_MESSAGES, level, message);
  console.log(`[Startup] ${message}`);
}

export function logComponent(component: string, level: LogLevel, message: string): void {
  // The name may be any text. An unknown one is dropped without an error, and `hasOwn` keeps a
  // name such as "toString" from reaching an inherited member.
  if (Object.hasOwn(componentLogs, component)) {
    keep(componentLogs[component as ComponentName], MAX_COMPONENT_LOGS, level, message);
  }
}

function keep(ring: LogEntry[], size: number, level: LogLevel, message: string): void {
  ring.push({ time: new Date().toISOString(), level, message });
  // One entry comes and at most one goes, so the list never outgrows `size`: the 51st startup
  // message pushes out the first. It is changed in place, as other modules hold the same array.
  if (ring.length > size) ring.shift();
}
