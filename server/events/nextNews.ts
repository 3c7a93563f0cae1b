import type { LiveEventName } from '../shared/records/liveEvents.ts';
import { addListener } from './sse.ts';

/** Until one of these events is told, or some time has passed. */
export function nextNews(events: LiveEventName[], atMostMs: number): Promise<void> {
  return new Promise(resolve => {
    const goOn = () => {
      stopListening();
      clearTimeout(timer);
      resolve();
    };
    const stopListening = addListener(event => {
      if (events.includes(event)) goOn();
    });
    const timer = setTimeout(goOn, atMostMs);
  });
}
