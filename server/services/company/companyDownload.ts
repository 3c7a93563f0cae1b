import { isRecord } from '../../shared/isRecord.ts';
import { fetchOutside, type OutsideInit, readJson, retell, saveToFile } from '../../shared/outside/index.ts';
import { Refusal } from '../../shared/refusal.ts';

const SILENCE_LIMIT_MS = 60_000;
/** No package is as large. What never ends would fill the disk. */
const MAX_BYTES = 4 * 1024 ** 3;

/** Like `fetch`, but credentials stay at home when a redirect leads elsewhere, also if a later one leads back. */
export async function fetchFollowingRedirects(
  input: string | URL,
  options: OutsideInit = {},
  maxRedirects = 5,
): Promise<Response> {
  try {
    return await fetchOutside(input, { ...options, maxRedirects });
  } catch (error) {
    return tellUser(error);
  }
}

const tellUser = (error: unknown) =>
  retell(error, {
    NOT_THE_WEB: '下载地址协议不受支持',
    TOO_MANY_REDIRECTS: '下载重定向次数过多',
    REDIRECT_TO_NOWHERE: '下载重定向缺少目标地址',
    SILENT: '下载中断：服务器长时间没有响应',
    TOO_LARGE: '下载中断：文件过大',
  });

/**
 * Downloads a file from the company server, or from the storage that its answer names. It may take as long as it
 * takes, but one that stalls ends. What didn't arrive whole isn't kept.
 */
export async function downloadToFile(
  input: string | URL,
  headers: OutsideInit['headers'],
  destFile: string,
  { direct = true, silenceMs = SILENCE_LIMIT_MS, maxBytes = MAX_BYTES } = {},
): Promise<void> {
  const url = new URL(input);
  if (direct) url.searchParams.set('direct', '1');

  let response = await fetchFollowingRedirects(url, { headers, silenceMs });
  if (response.ok && isJson(response)) {
    const storage = storageAddress(await readJson(response).catch(tellUser));
    if (!storage) throw downloadFailure(response.status);
    response = await fetchFollowingRedirects(storage, { silenceMs });
  }
  if (!response.ok || !response.body) {
    await response.body?.cancel();
    throw downloadFailure(response.status);
  }
  await saveToFile(response, destFile, maxBytes).catch(tellUser);
}

const isJson = (response: Response) =>
  (response.headers.get('content-type') ?? '').toLowerCase().includes('application/json');

function storageAddress(answer: unknown): string | null {
  return isRecord(answer) && answer.success === true && typeof answer.url === 'string' ? answer.url : null;
}

const downloadFailure = (status: number) =>
  new Refusal(status === 404 ? 404 : 502, `下载失败（HTTP ${status}）`);
