import { onActivated, onBeforeUnmount, onDeactivated, onMounted } from 'vue';

/**
 * Keeps something going while the screen of the calling component is shown; `start` answers what ends it. A screen that
 * is built anew at each visit is never activated, and neither is a part that appears while its screen is shown.
 */
export function whileShown(start: () => () => void): void {
  let stop: (() => void) | null = null;
  const begin = () => {
    stop ??= start();
  };
  const end = () => {
    stop?.();
    stop = null;
  };
  onMounted(begin);
  onActivated(begin);
  onDeactivated(end);
  onBeforeUnmount(end);
}
