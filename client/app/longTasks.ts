const LONG_MS = 200;

/** Names long tasks in the console, where a sluggish page is looked into first. */
export function watchLongTasks(): void {
  if (!PerformanceObserver.supportedEntryTypes.includes('longtask')) return;
  new PerformanceObserver(list => {
    for (const { duration, startTime } of list.getEntries()) {
      if (duration <= LONG_MS) continue;
      console.warn(`[watchdog] 渲染长任务：${Math.round(duration)}ms @${Math.round(startTime)}ms`);
    }
  }).observe({ type: 'longtask', buffered: true });
}
