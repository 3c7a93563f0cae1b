/*
 * Uploads an artifact's bytes in one of two ways. Without direct uploads a single POST carries
 * them along with their hash; otherwise the company's server is asked for an upload URL, the bytes
 * are PUT there, and a last call reports that they have arrived.
 */
import { Refusal } from '../../../shared/refusal.ts';
import { fetchFollowingRedirects } from '../../company/index.ts';
import { askCompany } from '../companyRequest.ts';
import { identity } from '../identity.ts';
import { capabilities } from '../twinReplica/index.ts';

const SILENCE_LIMIT_MS = 60_000;

interface Upload {
  upload?: { id: string; uploadUrl: string; headers?: Record<string, string>; ready?: boolean };
}

/** Gives a file to the company, or to the storage that its server names. */
export async function uploadFile(twinId: string, content: Buffer, sha256: string): Promise<void> {
  const route = `/api/twins/${encodeURIComponent(twinId)}/artifacts`;
  if (!capabilities.directUploads) {
    await askCompany(identity(), 'POST', route, content, { headers: { 'x-artifact-sha256': sha256 } });
    return;
  }
  // Size and hash are announced before any byte is sent.
  const asked = { size: content.length, sha256 };
  const { upload } = await askCompany<Upload>(identity(), 'POST', `${route}/uploads`, asked);
  if (!upload?.uploadUrl) throw rejected();
  const response = await fetchFollowingRedirects(upload.uploadUrl, {
    method: 'PUT',
    headers: upload.headers,
    body: new Uint8Array(content),
    silenceMs: SILENCE_LIMIT_MS,
  });
  // Nobody reads the body, so it is cancelled to free the connection, before a failed status
  // throws.
  await response.body?.cancel();
  if (!response.ok) {
    const { status } = response;
    const code = 'ARTIFACT_UPLOAD_FAILED';
    throw new Refusal(502, `共享产物上传失败（HTTP ${status}）`, { code, details: { status } });
  }
  const done = `${route}/uploads/${encodeURIComponent(upload.id)}/complete`;
  const { upload: checked } = await askCompany<Upload>(identity(), 'POST', done, {});
  // Only a literal `true` counts: an answer without `upload` or `ready` is refused as well.
  if (checked?.ready !== true) throw rejected();
}

const rejected = () => new Refusal(502, '共享产物未通过服务器校验', { code: 'ARTIFACT_REJECTED' });
