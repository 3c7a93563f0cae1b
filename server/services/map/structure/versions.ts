import { isDeepStrictEqual } from 'node:util';
import { Refusal } from '../../../shared/refusal.ts';

/** For what is saved whole: refuses to replace what the caller hasn't seen. Who names nothing replaces anything. */
export function refuseUnseen(stored: object, replaces: unknown): void {
  if (replaces === undefined || isDeepStrictEqual(stored, replaces)) return;
  throw new Refusal(409, 'The node has been changed meanwhile', { code: 'NODE_CHANGED' });
}
