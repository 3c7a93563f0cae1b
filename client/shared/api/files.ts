import { translate as t } from '../i18n.ts';
import { type Answer, authorization, RequestError, textOfCode, Unreachable } from './request.ts';

const TIMEOUT_MS = 60_000;

/** Fetches the content of a file, whatever its type. */
export async function requestBlob(path: string): Promise<Blob> {
  const response = await send(path, { signal: AbortSignal.timeout(TIMEOUT_MS) });
  if (!response.ok) throw await failureOf(response);
  return response.blob();
}

/** What leaves the workbench as a file, and what that is called. */
export interface Package {
  blob: Blob;
  filename: string;
}

/** Has a package made and fetches it, however long both take; `options` say how it is to be made. */
export async function downloadPackage(path: string, fallback: string, options?: object): Promise<Package> {
  const asJson = { method: 'POST', body: JSON.stringify(options), type: 'application/json' };
  const response = await send(path, options ? asJson : {});
  if (!response.ok) throw await failureOf(response);
  const blob = await response.blob().catch(() => {
    throw new Unreachable();
  });
  return { blob, filename: filenameIn(response.headers.get('content-disposition')) || fallback };
}

/** Names stand there percent-encoded. */
function filenameIn(disposition: string | null): string {
  const [, name] =
    /filename\*=UTF-8''([^;]+)/i.exec(disposition ?? '') ??
    /filename="?([^";]+)/i.exec(disposition ?? '') ??
    [];
  try {
    return decodeURIComponent(name ?? '');
  } catch {
    return name ?? '';
  }
}

/**
 * Sends one file in the field `file` of a form, and answers what the backend makes of it. However large the file is, it
 * has all the time it needs.
 */
export async function uploadFile<T = Answer>(
  path: string,
  file: File,
  fields: Record<string, string> = {},
): Promise<T> {
  const body = new FormData();
  for (const [name, value] of Object.entries(fields)) body.append(name, value);
  body.append('file', file);
  const response = await send(path, { method: 'POST', body }, [file]);
  if (!response.ok) throw await failureOf(response, 'Upload failed: ');
  return response.json().catch(() => ({}));
}

/**
 * Sends several files in one form, and tells how much of them has left, in whole percents. `fetch` doesn't know that.
 */
export function uploadFiles<T = Answer>(
  path: string,
  files: File[],
  onPercent: (percent: number) => void,
): Promise<T> {
  const body = new FormData();
  for (const file of files) body.append('file', file);
  const { promise, resolve, reject } = Promise.withResolvers<T>();
  const upload = new XMLHttpRequest();
  upload.open('POST', path);
  for (const [name, value] of Object.entries(authorization())) upload.setRequestHeader(name, value);
  upload.upload.onprogress = ({ loaded, total }) => onPercent(Math.round((loaded / total) * 100));
  upload.onerror = async () => reject(await whyUnsent(files));
  upload.onload = async () => {
    const answer = new Response(upload.response || null, { status: upload.status });
    if (answer.ok) resolve(await answer.json().catch(() => ({})));
    else reject(await failureOf(answer, 'Upload failed: '));
  };
  upload.send(body);
  return promise;
}

interface SentBody extends RequestInit {
  /** Forms say themselves what they are. */
  type?: string;
}

async function send(path: string, { type, ...init }: SentBody, files: File[] = []): Promise<Response> {
  const headers = { ...authorization(), ...(type && { 'Content-Type': type }) };
  try {
    return await fetch(path, { ...init, headers });
  } catch {
    throw init.signal?.aborted ? new RequestError(t('failure.timeout')) : await whyUnsent(files);
  }
}

/** A folder, or a file that was moved since it was chosen, looks like a lost connection. */
async function whyUnsent(files: File[]): Promise<RequestError> {
  for (const file of files) {
    if (!(await isReadable(file))) return new RequestError(t('failure.unreadableFile', { name: file.name }));
  }
  return new Unreachable();
}

/** Folders can be dropped like files, and aren't. */
export const isReadable = (file: File): Promise<boolean> =>
  file
    .slice(0, 1)
    .arrayBuffer()
    .then(
      () => true,
      () => false,
    );

async function failureOf(response: Response, what = ''): Promise<RequestError> {
  const { status } = response;
  const data: Answer = await response.json().catch(() => ({}));
  const text = data.message || data.error || `${what}HTTP ${status}`;
  return new RequestError(textOfCode(data.code, data) ?? text, { status, data });
}
