/*
 * Keeps the files that drafts carry in a folder beside the database, each as a pair under one id:
 * the bytes in .bin, the description in .json. A draft refers to an upload only by that id in its
 * attachment list, so cleanup compares the ids on disk with those in all drafts. The description
 * is written last and removed first, which makes it the sign that an upload is there.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { t } from '../../i18n/index.ts';
import type { MailUpload } from '../../shared/records/mail.ts';
import { Refusal } from '../../shared/refusal.ts';
import { replaceFile } from '../../storage/jsonFile.ts';
import type { MailDatabase } from './database/index.ts';
import type { StoredAttachment } from './database/rows.ts';
import { isLocalId, newId } from './ids.ts';
import { storedList } from './storedList.ts';

/**
 * Exactly 26,214,400 bytes still pass.
 */
export const MAX_UPLOAD_BYTES = 25 * 1024 * 1024;

interface UploadedFile {
  name?: string;
  mimeType?: string;
  bytes: Buffer;
}

/** Keeps a file that the user adds to a draft: its bytes, then its description, which makes it exist. */
export async function registerUpload(
  store: MailDatabase,
  { name, mimeType, bytes }: UploadedFile,
): Promise<MailUpload> {
  if (bytes.length === 0) throw new Refusal(400, t('mail.upload.empty'));
  if (bytes.length > MAX_UPLOAD_BYTES) throw new Refusal(400, t('mail.upload.tooLarge'));
  // An empty name or type gets the default as well. Line breaks become one space, so "a\r\nb.pdf"
  // is kept as "a b.pdf".
  const upload: MailUpload = {
    id: newId('upload'),
    filename: (name || 'attachment').replace(/[\r\n]+/g, ' ').slice(0, 500),
    mimeType: (mimeType || 'application/octet-stream').slice(0, 255),
    size: bytes.length,
  };
  mkdirSync(uploadsDir(store), { recursive: true, mode: 0o700 });
  const { content, description } = uploadFiles(store, upload.id);
  try {
    await writeFile(content, bytes, { flag: 'wx', mode: 0o600 });
    replaceFile(description, JSON.stringify(upload), { ownerOnly: true });
  } catch (error) {
    // Without a description nothing would find these bytes but a full cleanup. With force, a file
    // that was never made is no error, so the caller gets the first one.
    rmSync(content, { force: true });
    throw error;
  }
  return upload;
}

/** What is known of an upload; nothing when it is gone. */
export function findUpload(store: MailDatabase, uploadId: string): MailUpload | undefined {
  const { description } = uploadFiles(store, uploadId);
  return existsSync(description) ? JSON.parse(readFileSync(description, 'utf8')) : undefined;
}

/**
 * A bad id throws at once, before there is a promise; a missing file rejects the promise.
 */
export function readUpload(store: MailDatabase, uploadId: string): Promise<Buffer> {
  return readFile(uploadFiles(store, uploadId).content);
}

/** The uploads that a draft carries. */
export function uploadIds(draft: { attachments_json: string }): string[] {
  return storedList<StoredAttachment>(draft.attachments_json).flatMap(attachment =>
    attachment.kind === 'upload' && isLocalId(attachment.uploadId) ? [attachment.uploadId] : [],
  );
}

/** Removes those of the given uploads that no draft carries any longer; of all uploads when none are given. */
export function cleanupUploads(store: MailDatabase, candidates = allUploads(store)): void {
  // Spares reading every draft when there is nothing to remove.
  if (candidates.length === 0) return;
  const drafts = store.all<{ attachments_json: string }>('SELECT attachments_json FROM mail_drafts');
  const used = new Set(drafts.flatMap(uploadIds));
  for (const id of new Set(candidates)) {
    // The id check comes before uploadFiles, which would throw and leave the remaining candidates
    // undone, for instance at a foreign file in the folder.
    if (used.has(id) || !isLocalId(id)) continue;
    const { content, description } = uploadFiles(store, id);
    // If the process ends between the two, findUpload already answers nothing, and the .bin left
    // behind still gives its id to the next full cleanup.
    rmSync(description, { force: true });
    rmSync(content, { force: true });
  }
}

function allUploads(store: MailDatabase): string[] {
  const dir = uploadsDir(store);
  // Both files of a pair give the same id; the Set in cleanupUploads takes care of the double.
  return existsSync(dir) ? readdirSync(dir).map(name => name.replace(/\.(bin|json)$/, '')) : [];
}

const uploadsDir = (store: MailDatabase): string => join(store.dir, 'uploads');

function uploadFiles(store: MailDatabase, uploadId: string): { content: string; description: string } {
  // The id becomes part of a path, so it is checked here, where every path to an upload is made.
  if (!isLocalId(uploadId)) throw new Refusal(400, t('mail.upload.badId'));
  const path = join(uploadsDir(store), uploadId);
  return { content: `${path}.bin`, description: `${path}.json` };
}
