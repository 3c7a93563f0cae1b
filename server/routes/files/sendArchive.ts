import type { Response } from 'express';
import type { ZipFile } from 'yazl';

interface Download {
  /** The name for programs that read no other characters. */
  plainName: string;
  name: string;
}

/** Sends an archive while it is built. What fails before its first byte is thrown; later, the download breaks off. */
export function sendArchive(res: Response, archive: ZipFile, { plainName, name }: Download): Promise<void> {
  const readable = name.replace(/[^A-Za-z0-9_.\-\u4e00-\u9fa5]/g, '_');
  const ended = Promise.withResolvers<void>();
  const content = archive.outputStream as NodeJS.ReadableStream & { destroy: () => void };
  archive.on('error', error => {
    console.error('[LibraryExport] Archive error:', error.message);
    if (res.headersSent) res.destroy();
    else ended.reject(error);
  });
  // Also when whoever asked for it has gone.
  res.on('close', () => {
    content.destroy();
    ended.resolve();
  });
  content.once('readable', () => {
    res.setHeader('Content-Type', 'application/zip');
    res.setHeader(
      'Content-Disposition',
      `attachment; filename="${plainName}"; filename*=UTF-8''${encodeURIComponent(readable)}`,
    );
    content.pipe(res);
  });
  return ended.promise;
}
