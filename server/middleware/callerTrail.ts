import type { RequestHandler } from 'express';
import { followTrail, readTrail, TRAIL_HEADER } from '../shared/triggerTrail.ts';

/** What a tool of an agent asks of this API is due to the triggers that have woken the agent. */
export const followCallerTrail: RequestHandler = (req, _res, next) =>
  followTrail(readTrail(req.get(TRAIL_HEADER)), next);
