import { extname } from 'node:path';
import type { NextFunction, Response } from 'express';
import { Refusal } from '../../shared/refusal.ts';
import { isSecret } from '../../storage/places.ts';

/** A page of ours could be made to run them, if they had their own type. */
const SCRIPTS = ['.js', '.mjs', '.cjs'];

/** Answers with a file of the data directory. It may hold anything; shown as a page, it is a stranger without scripts. */
export function sendStoredFile(res: Response, next: NextFunction, file: string, type?: string): void {
  if (isSecret(file)) throw new Refusal(403, 'Access denied');
  const shownType = SCRIPTS.includes(extname(file).toLowerCase()) ? 'text/plain; charset=utf-8' : type;
  const headers = { 'Content-Security-Policy': 'sandbox', ...(shownType && { 'Content-Type': shownType }) };
  res.sendFile(file, { dotfiles: 'allow', headers }, error => {
    if (error && !res.headersSent) next(error);
  });
}
