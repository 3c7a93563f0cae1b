const MAX_TASKS = 200;

/** The tasks to which something happened last. */
function rememberTasks() {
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

export type Tasks = ReturnType<typeof followTasks>;

/** What is known of the tasks that messages became. */
export const followTasks = () => ({
  /** Their agent has begun. */
  begun: rememberTasks(),
  /** What still arrives about them is late. */
  finished: rememberTasks(),
  /** The user has stopped them, and their end is still to come. */
  stopped: rememberTasks(),
});
