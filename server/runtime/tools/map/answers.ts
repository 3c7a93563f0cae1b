import type { WiringResult } from '../../../shared/records/map.ts';
import { answer, ToolRefusal } from '../definition.ts';

/** As `answer` does it; what the map or a table refuses is told with what was tried. */
export function attempt(failure: string, work: () => string | Promise<string>): Promise<string> {
  return answer(failure, async () => {
    try {
      return await work();
    } catch (error) {
      throw error instanceof ToolRefusal ? error : new Error((error as Error).message, { cause: error });
    }
  });
}

/** A further line if not all agents on duty can be woken. */
export function wiringErrors(wiring: WiringResult | null): string {
  const errors = wiring?.errors.map(({ error }) => error) ?? [];
  return errors.length > 0 ? `\nWiring errors: ${errors.join('; ')}` : '';
}
