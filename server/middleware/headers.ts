import type { RequestHandler } from 'express';

/** Only our own page may frame and load what we answer, and nothing passes for another type than it is given. */
export const protectAnswers: RequestHandler = (req, res, next) => {
  res.set('X-Content-Type-Options', 'nosniff');
  // Pages of mini apps are strangers to the workbench, which frames them all the same.
  if (!/^\/((vnx)?app-runtime\/|vnxapp-sdk\.js$)/.test(req.path)) {
    res.set({
      'Content-Security-Policy': "frame-ancestors 'self'",
      // For answers that have a policy of their own.
      'X-Frame-Options': 'SAMEORIGIN',
      'Cross-Origin-Resource-Policy': 'same-origin',
    });
  }
  next();
};
