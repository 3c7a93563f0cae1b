import type { WiringResult } from '../../../shared/records/map.ts';

export const show = (value: unknown): string => JSON.stringify(value, null, 2);

/** A further line if not all agents on duty can be woken. */
export function wiringErrors(wiring: WiringResult | null): string {
  const errors = wiring?.errors.map(({ error }) => error) ?? [];
  return errors.length > 0 ? `\nWiring errors: ${errors.join('; ')}` : '';
}
