const MAX_TASKS = 200;

export type RecentTasks = ReturnType<typeof rememberTasks>;

/** The tasks to which something happened last. */
export function rememberTasks() {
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
