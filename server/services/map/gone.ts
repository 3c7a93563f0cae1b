import { Refusal } from '../../shared/refusal.ts';

/** What was named isn't there, or no longer. */
export const gone = (message: string): Refusal => new Refusal(400, message, { code: 'GONE' });
