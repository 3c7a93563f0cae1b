const MAX_TASKS = 200;

export type FinishedTasks = ReturnType<typeof rememberFinishedTasks>;

/** The tasks that ended last: what still arrives about them is late. */
export function rememberFinishedTasks() {
  const tasks = new Set<string>();
  return {
    has: (taskId: string | null | undefined) => Boolean(taskId && tasks.has(taskId)),
    add(taskId: string | null | undefined): void {
      if (!taskId) return;
      tasks.add(taskId);
      const [oldest] = tasks;
      if (tasks.size > MAX_TASKS && oldest) tasks.delete(oldest);
    },
  };
}
