import type { Response } from 'express';
import type { packRelease } from '../../services/map/index.ts';
import { sendArchive } from '../files/sendArchive.ts';

/** Answers with a business as a file. */
export async function sendMapPackage(
  res: Response,
  { archive, filename }: Awaited<ReturnType<typeof packRelease>>,
): Promise<void> {
  // Otherwise a page of another port can't read the name.
  res.setHeader('Access-Control-Expose-Headers', 'Content-Disposition');
  await sendArchive(res, archive, `attachment; filename="${encodeURIComponent(filename)}"`);
}
