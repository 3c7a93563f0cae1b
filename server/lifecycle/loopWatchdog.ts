const SLEEP_LAG_MS = 60_000;

const tasks = new Set<string>();
let timer: NodeJS.Timeout | null = null;

/** Registers a heavy task in progress, so that a stalled event loop can name it. */
export const enter = (label: string): void => void tasks.add(label);
export const exit = (label: string): void => void tasks.delete(label);

/** Warns when the event loop was blocked for longer than `thresholdMs`. */
export function start(intervalMs = 1000, thresholdMs = 2000): void {
  if (timer) return;
  let last = performance.now();
  timer = setInterval(() => {
    const now = performance.now();
    const lag = now - last - intervalMs;
    last = now;
    if (lag > thresholdMs) console.warn(lagWarning(lag, process.memoryUsage.rss(), [...tasks]));
  }, intervalMs);
  timer.unref();
}

function lagWarning(lagMs: number, rssBytes: number, labels: string[]): string {
  const seconds = (lagMs / 1000).toFixed(1);
  const megabytes = Math.round(rssBytes / 1024 / 1024);
  const running = labels.length > 0 ? labels.join(', ') : '(无登记任务)';
  const hint = lagMs > SLEEP_LAG_MS ? '；>60s 大概率为系统休眠唤醒，非卡顿' : '';
  return `[watchdog] 事件循环漂移 ${seconds}s，rss ${megabytes}MB，进行中: ${running}${hint}`;
}
