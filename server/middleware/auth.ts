import type { RequestHandler } from 'express';
import { API_KEY } from '../config.ts';

/** Lets a request through when no key is set, or when it carries the key as a bearer token. */
export const apiKeyAuth: RequestHandler = (req, res, next) => {
  if (!API_KEY || req.headers.authorization === `Bearer ${API_KEY}`) next();
  else res.status(401).json({ success: false, message: 'Unauthorized: invalid or missing API key' });
};
