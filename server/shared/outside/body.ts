import { writeWhole } from '../wholeFile.ts';
import { OutsideFault } from './faults.ts';

/** Far more than any answer that isn't a file. */
const MAX_JSON_BYTES = 16 * 1024 * 1024;

/** The pieces of an answer as they arrive; one that grows larger than this is broken off. */
export async function* piecesOf(response: Response, maxBytes: number): AsyncGenerator<Uint8Array> {
  const tooLarge = () => new OutsideFault('TOO_LARGE', `the answer is larger than ${maxBytes} bytes`);
  if (Number(response.headers.get('content-length')) > maxBytes) {
    await response.body?.cancel();
    throw tooLarge();
  }
  let bytes = 0;
  for await (const piece of response.body ?? []) {
    bytes += piece.length;
    if (bytes > maxBytes) throw tooLarge();
    yield piece;
  }
}

export async function readBytes(response: Response, maxBytes: number): Promise<Buffer> {
  return Buffer.concat(await Array.fromAsync(piecesOf(response, maxBytes)));
}

/** Undefined stands for what isn't JSON, such as the page on which a hotel asks its guests to log in. */
export async function readJson(response: Response, maxBytes = MAX_JSON_BYTES): Promise<unknown> {
  try {
    return JSON.parse((await readBytes(response, maxBytes)).toString());
  } catch (error) {
    if (error instanceof SyntaxError) return undefined;
    throw error;
  }
}

/** Writes what arrives into a file that only the user can read. What didn't arrive whole isn't kept. */
export async function saveToFile(response: Response, file: string, maxBytes: number): Promise<void> {
  await writeWhole(file, piecesOf(response, maxBytes), { mode: 0o600 });
}
