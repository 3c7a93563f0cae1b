/*
 * Moves files between this computer and the team. Publishing checks a file, uploads its content
 * and then queues a fact that names it by SHA-256; withdrawing only queues a fact. A download is
 * compared with the size and hash in the shared record before it is written below DATA_DIR.
 * Withdrawing and downloading both look the artifact up in the projection first, and refuse one
 * that isn't shared there.
 */
import { createHash, randomUUID } from 'node:crypto';
import { mkdir, readFile, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { DATA_DIR } from '../../../config.ts';
import type { SharedFile } from '../../../shared/records/tables.ts';
import type { SentFact } from '../../../shared/records/twinReplica.ts';
import type { TwinArtifact } from '../../../shared/records/twins.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { replaceFile } from '../../../storage/jsonFile.ts';
import { shortName } from '../../../storage/placeFile.ts';
import { isSecret } from '../../../storage/places.ts';
import { downloadFromCompany } from '../companyRequest.ts';
import { identity } from '../identity.ts';
import { capabilities, enqueue, projectionView } from '../twinReplica/index.ts';
import { uploadFile } from './upload.ts';

/**
 * That is 26,214,400 bytes; a file of exactly this size still passes.
 */
const MAX_BYTES = 25 * 1024 * 1024;
/** As long as a fact lets a name be, and as much of it as names a file here. */
const MAX_NAME = 512;
const MAX_FILE_NAME = 160;

interface Described {
  artifactId?: string | null;
  name?: string | null;
  mimeType?: string | null;
}

/** Gives a file of this computer to the team; the company keeps it. */
export async function publishArtifact(
  twinId: string,
  filePath: string | null | undefined,
  { artifactId, name, mimeType }: Described,
): Promise<{ artifact: SharedFile } & Pick<SentFact, 'factId' | 'syncStatus' | 'error'>> {
  if (!filePath) throw new Refusal(400, '请选择要共享的本机文件', { code: 'FILE_REQUIRED' });
  // For a path that doesn't exist, stat rejects with its own error and not with a Refusal.
  const file = await stat(filePath);
  if (!file.isFile()) throw new Refusal(400, '只能共享普通文件', { code: 'NO_PLAIN_FILE' });
  if (isSecret(filePath)) throw new Refusal(400, '密钥和密码文件不能共享', { code: 'FILE_IS_SECRET' });
  if (file.size === 0 || file.size > MAX_BYTES) {
    throw new Refusal(400, '共享产物必须大于 0 且不超过 25MB', { code: 'ARTIFACT_SIZE' });
  }
  const content = await readFile(filePath);
  const sha256 = hashOf(content);
  // The upload comes before the fact: if it throws, nothing is queued, and nobody hears of a file
  // whose content didn't arrive.
  await uploadFile(twinId, content, sha256);
  // With a given id the fact is about that artifact again; null or an empty id makes a new one.
  const id = artifactId || randomUUID();
  const artifact = { artifactId: id, sha256, name: (name || basename(filePath)).slice(0, MAX_NAME) };
  // The size is taken from the content that was read and not from stat, so it belongs to the same
  // bytes as the hash even if the file has changed in between.
  const { factId, syncStatus, error } = await enqueue(twinId, {
    type: 'artifact.published',
    entityKey: `artifact:${id}`,
    payload: { ...artifact, size: content.length, ...(mimeType && { mimeType }) },
  });
  return { artifact, factId, syncStatus, error };
}

export async function withdrawArtifact(twinId: string, artifactId: string, reason = ''): Promise<SentFact> {
  // Throws before anything is queued if the artifact is gone; otherwise the version seen here
  // becomes the base of the change.
  const { version: baseVersion } = sharedArtifact(twinId, artifactId);
  const payload = { ...(reason && { reason }) };
  return enqueue(twinId, {
    type: 'artifact.withdrawn',
    entityKey: `artifact:${artifactId}`,
    baseVersion,
    payload,
  });
}

/** Fetches a file of the team, and checks that it is the one that was shared. */
export async function downloadArtifact(
  twinId: string,
  artifactId: string,
): Promise<{ filePath: string; artifact: TwinArtifact }> {
  const artifact = sharedArtifact(twinId, artifactId);
  const route = `/api/twins/${encodeURIComponent(twinId)}/artifacts/${encodeURIComponent(artifactId)}/content`;
  const { content, sha256 } = await downloadFromCompany(identity(), route, {
    direct: capabilities.directDownloads,
  });
  // An answer without a hash passes this line on its length alone. The content itself is hashed
  // next, but only if these cheaper comparisons agree.
  const isMeant = (sha256 ?? artifact.sha256) === artifact.sha256 && content.length === artifact.size;
  if (!isMeant || hashOf(content) !== artifact.sha256) {
    throw new Refusal(502, '下载产物的 SHA-256 或大小不匹配', { code: 'ARTIFACT_MISMATCH' });
  }
  const filePath = cachedPath(twinId, artifact);
  // The mode holds for folders that this call creates; one that is already there keeps its own.
  await mkdir(dirname(filePath), { recursive: true, mode: 0o700 });
  replaceFile(filePath, content, { ownerOnly: true });
  return { filePath, artifact };
}

/** Both the id and the name may be whatever the company says. */
function cachedPath(twinId: string, { artifactId, name }: TwinArtifact): string {
  const fileName = `${artifactId}-${name.slice(0, MAX_FILE_NAME) || 'artifact'}`;
  // No separator is left, so the name stays a single part of the path: 'a/b:c.pdf' becomes
  // 'a_b_c.pdf'.
  const safeName = fileName.replace(/[\\/:*?"<>|\u0000-\u001f]/g, '_');
  return join(DATA_DIR, 'twin-artifacts', hashOf(twinId), shortName(safeName));
}

/**
 * The projection includes changes that still wait here, so the answer can differ from what the
 * team has confirmed.
 */
function sharedArtifact(twinId: string, artifactId: string): TwinArtifact {
  const artifact = projectionView(twinId).find('artifacts', artifactId);
  if (artifact?.status === 'shared') return artifact;
  throw new Refusal(404, '共享产物不存在或已撤回', { code: 'ARTIFACT_GONE' });
}

const hashOf = (content: string | Buffer): string => createHash('sha256').update(content).digest('hex');
