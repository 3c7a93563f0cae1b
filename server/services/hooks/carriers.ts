import type { Hook } from '../../shared/records/hooks.ts';

/** One fire of a trigger on its way to the agent, and through the turn that carries it. */
export interface Wake {
  fireId: string;
  hook: Hook;
  firedAt: string;
  /** The turn that carries it; another one when the first ended without reading the message. */
  taskId: string | null;
  /** It has begun that turn; otherwise it has joined one that works for somebody else. */
  isOwn: boolean;
}

interface Carrier {
  wakes: Set<Wake>;
  /** It began for a trigger; a turn that works for the user may carry wakes, too. */
  isOwn: boolean;
}

/** The turns that carry wakes, by task. */
const carriers = new Map<string, Carrier>();

export function carry(wake: Wake, taskId: string, { isOwn }: { isOwn: boolean }): void {
  if (wake.taskId) carriers.get(wake.taskId)?.wakes.delete(wake);
  Object.assign(wake, { taskId, isOwn });
  const carrier = carriers.get(taskId) ?? { wakes: new Set(), isOwn };
  carriers.set(taskId, carrier);
  carrier.wakes.add(wake);
}

/** What happens in such a turn wakes nobody, or triggers would wake each other without end. */
export const isOwnTurn = (taskId: unknown): boolean => carriers.get(String(taskId))?.isOwn ?? false;

/** The wakes of a turn that has ended. */
export function release(taskId: string): Wake[] {
  const wakes = [...(carriers.get(taskId)?.wakes ?? [])];
  carriers.delete(taskId);
  return wakes;
}
