import type { ExecutionContext, JobExecution, LaunchContext } from '../../shared/records/jobs.ts';

const MEMBERS: (keyof LaunchContext)[] = [
  'crewId',
  'nodeId',
  'returnToAgentId',
  'tableId',
  'rowId',
  'batchId',
  'deferCloseoutUntilWriteback',
  'outputMapping',
  'rowBefore',
  'rowAsked',
  'writesBefore',
  'writebackActor',
  'vars',
  'outputFields',
  'triggers',
];

/** What is kept of the start of a run; null when there is nothing. */
export function launchContext(given: { [Name in keyof LaunchContext]: unknown }): LaunchContext | null {
  const members = MEMBERS.flatMap(name => (isSet(given[name]) ? [[name, given[name]]] : []));
  return members.length > 0 ? Object.fromEntries(members) : null;
}

/** What a run takes over from the one that it replaces, but for how that ended. */
export function inheritedContext({ id, context }: JobExecution): ExecutionContext | null {
  const { knowledge, notes, begunAt, rework } = context ?? {};
  const inherited = {
    ...launchContext(context ?? {}),
    ...(knowledge && { knowledge: { ...knowledge, reusedFromExecutionId: id } }),
    ...(notes && { notes }),
    ...(begunAt && { begunAt, resumedAt: new Date().toISOString() }),
    // Who lets a run go on gives it as many tries again.
    ...(rework && { rework: { ...rework, returns: {} } }),
  };
  return Object.keys(inherited).length > 0 ? inherited : null;
}

function isSet(value: unknown): boolean {
  return typeof value === 'object' && value !== null ? Object.keys(value).length > 0 : Boolean(value);
}
