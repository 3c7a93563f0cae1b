import type { IncomingMessage } from 'node:http';

/** No answer is as large, nor a piece of a streamed one. Some endpoints never end theirs. */
export const MAX_ANSWER_BYTES = 16 * 1024 * 1024;

export const TOO_LARGE = `The endpoint sent more than ${MAX_ANSWER_BYTES / 1024 / 1024} MB in one piece, which is no model’s answer`;

/** An answer that doesn't stream; of one that is too large the beginning. */
export async function readAnswer(answer: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of answer) {
    chunks.push(chunk);
    size += chunk.length;
    if (size > MAX_ANSWER_BYTES) break;
  }
  return Buffer.concat(chunks).toString();
}
