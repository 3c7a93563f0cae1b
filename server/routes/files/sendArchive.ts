import type { Readable } from 'node:stream';
import type { Response } from 'express';

/**
 * Sends an archive while it is built, as a file of the name that `disposition` gives it. What fails before its first byte
 * is thrown; later, the download breaks off.
 */
export function sendArchive(res: Response, archive: Readable, disposition: string): Promise<void> {
  const ended = Promise.withResolvers<void>();
  archive.on('error', error => {
    if (!res.headersSent) return ended.reject(error);
    console.error('[Export] Archive error:', error.message);
    res.destroy();
  });
  const end = () => {
    archive.destroy();
    ended.resolve();
  };
  // Also when whoever asked for it has gone, be it before there was anything to send.
  if (res.destroyed) end();
  else res.on('close', end);
  archive.once('readable', () => {
    res.setHeader('Content-Type', 'application/zip');
    res.setHeader('Content-Disposition', disposition);
    archive.pipe(res);
  });
  return ended.promise;
}
