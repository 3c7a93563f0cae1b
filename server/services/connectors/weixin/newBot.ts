import { type Dictionary, dictionary } from '../dictionary.ts';
import type { WeixinState } from './records.ts';

/** The same person has connected again, and the service calls the bot something else: everybody goes on where they were. */
export function moveToBot(state: WeixinState, before: string, bot: string): void {
  const moved = (key: string) => (key.startsWith(`${before}:`) ? bot + key.slice(before.length) : key);
  const moveKeys = <Value>(entries: Dictionary<Value>) =>
    dictionary(Object.fromEntries(Object.entries(entries).map(([key, value]) => [moved(key), value])));
  state.bindings = moveKeys(state.bindings);
  state.histories = moveKeys(state.histories);
  for (const records of [state.pending, state.tasks, state.deadLetters])
    for (const record of Object.values(records)) if (record.lane) record.lane = moved(record.lane);
}
