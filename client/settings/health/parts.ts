/*
 * Turns a health report into the cards of the health screen. partsOf maps the components of a
 * report that arrived, and partsAway stands in when the backend gave no answer. Both return the
 * same Part shape with texts already translated, so whoever shows them needs no knowledge of the
 * report. The order of the array is the order of the parts.
 */
import type { HealthReport } from '../../../server/shared/records/health.ts';
import { translate as t } from '../../shared/i18n.ts';

/** One card: a component of the backend and how it is. */
export interface Part {
  id: string;
  title: string;
  /**
   * "standby" covers a gateway that isn't up, and mail or files that report faults without being
   * down; "unknown" comes from partsAway alone.
   */
  state: 'up' | 'standby' | 'down' | 'unknown';
  /**
   * May hold several lines, since the faults of mail and files are joined by line breaks.
   */
  text: string;
}

/** The components as the backend last reported them. Those that always are there say so; others only when they fail. */
export function partsOf({ components }: HealthReport): Part[] {
  const { backend, runtime, llm_proxy: gateway, database, sse, mail, files } = components;
  const isRunning = gateway.status === 'up';
  // Builds the key from the id it is given, so "runtime" reads monitor.system.runtimeName; a new
  // component needs a text under such a key.
  const name = (id: string) => t(`monitor.system.${id}Name`);
  // Backend, gateway, database and sse are listed in any state. Runtime, mail and files are spread
  // in from an array that is empty while there is nothing to tell, which leaves no gap in the
  // list. Inside those arrays "as const" keeps the state from widening to a plain string, which
  // Part wouldn't accept.
  return [
    {
      id: 'backend',
      title: 'Node.js',
      state: backend.status === 'up' ? 'up' : 'down',
      text: labelled('uptime', formatUptime(backend.uptime)),
    },
    ...(runtime.status === 'up'
      ? []
      : [
          {
            id: 'runtime',
            title: name('runtime'),
            state: 'down' as const,
            text: t('monitor.system.notReady'),
          },
        ]),
    {
      id: 'llm_proxy',
      title: name('llmProxy'),
      state: isRunning ? 'up' : 'standby',
      text: isRunning ? labelled('port', gateway.port) : t('monitor.system.llmProxyStandby'),
    },
    database.status === 'up'
      ? { id: 'database', title: name('database'), state: 'up', text: labelled('type', 'sqlite3') }
      : { id: 'database', title: name('database'), state: 'down', text: t('monitor.system.notConnected') },
    {
      id: 'sse',
      title: name('sse'),
      state: 'up',
      text: labelled('connections', t('monitor.system.sseClients', { count: sse.clients ?? 0 })),
    },
    ...(mail.faults.length === 0
      ? []
      : [
          {
            id: 'mail',
            title: t('nav.mail'),
            state: mail.status === 'up' ? ('standby' as const) : ('down' as const),
            text: mail.faults.join('\n'),
          },
        ]),
    ...(files.faults.length === 0
      ? []
      : [{ id: 'files', title: name('files'), state: 'standby' as const, text: files.faults.join('\n') }]),
  ];
}

/** While the backend doesn't answer, nobody knows about the others. */
export function partsAway(): Part[] {
  // These are the parts that partsOf lists in any state, besides the backend itself. The names
  // also complete the translation keys below, so they must match those.
  const names = ['llmProxy', 'database', 'sse'];
  return [
    { id: 'backend', title: 'Node.js', state: 'down', text: t('monitor.system.noAnswer') },
    ...names.map(
      (id): Part => ({
        id,
        title: t(`monitor.system.${id}Name`),
        state: 'unknown',
        text: t('monitor.system.unknown'),
      }),
    ),
  ];
}

/**
 * Joins label, suffix and value without adding spaces; any spacing or colon between them has to
 * come from the translated suffix.
 */
const labelled = (label: string, value: unknown): string =>
  `${t(`monitor.system.${label}Label`)}${t('monitor.system.labelSuffix')}${value}`;

/**
 * Shows the two largest units at most. 3725 gives 1 hour, then 3725 % 3600 = 125 seconds, which is
 * 2 whole minutes: "1h 2m". Hours don't turn into days, so 90000 gives "25h 0m".
 */
export function formatUptime(seconds: number | undefined): string {
  // A missing uptime and one of 0 both show a dash.
  if (!seconds) return '-';
  const hours = Math.floor(seconds / 3600);
  const minutes = Math.floor((seconds % 3600) / 60);
  if (hours > 0) return `${hours}h ${minutes}m`;
  return minutes > 0 ? `${minutes}m ${seconds % 60}s` : `${seconds}s`;
}
