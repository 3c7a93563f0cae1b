import { faultIn, refusal } from '../server/runtime/llm/errors.ts';
import type { Failure } from './refusedParameters.ts';

/** What a vendor answers to one request. */
export interface VendorAnswer {
  status: number;
  type: string;
  /** A text when it doesn't stream. */
  body: string | AsyncIterable<Buffer>;
}

interface Reader {
  /** Answers null when there is nothing without which the vendor would take the request. */
  askAgain: (failure: Failure) => Promise<VendorAnswer> | null;
  onAnswered: () => void;
}

/** No refusal has a longer line. */
const LONGEST_LINE = 64 * 1024;
/** What the first pieces of an answer don't have: they name its author. */
const SAYS_SOMETHING = /"(content|text|reasoning|reasoning_content|name|finish_reason)"\s*:\s*"[^"]/;

/** Some servers begin to stream before they refuse a request: then the next answer goes on in the same stream. */
export async function* streamUnlessRefused(
  answer: AsyncIterable<Buffer>,
  { askAgain, onAnswered }: Reader,
): AsyncGenerator<Buffer, void, undefined> {
  let isBeginning = true;
  let line = '';
  for await (const chunk of answer) {
    if (!isBeginning) {
      yield chunk;
      continue;
    }
    // One character a byte: pieces may end in the middle of a character.
    const arrived = line + chunk.toString('latin1');
    const end = arrived.length > LONGEST_LINE ? arrived.length : arrived.lastIndexOf('\n') + 1;
    line = arrived.slice(end);
    const lines = arrived.slice(0, end);
    for (const [, data = ''] of lines.matchAll(/^data:(.*)/gm)) {
      const failure = failureIn(data);
      const next = failure && (await askAgain(failure));
      if (next) {
        yield* eventsOf(next);
        return;
      }
      if (!failure && !SAYS_SOMETHING.test(data)) continue;
      isBeginning = false;
      if (!failure) onAnswered();
      break;
    }
    if (!isBeginning || end > LONGEST_LINE) {
      yield Buffer.from(lines + line, 'latin1');
      isBeginning = false;
      line = '';
    } else if (lines) yield Buffer.from(lines, 'latin1');
  }
  if (line) yield Buffer.from(line, 'latin1');
}

/** The failure that an answer tells of although its status is one of success. */
export function failureIn(text: string): Failure | null {
  try {
    const fault = faultIn(JSON.parse(text));
    return fault && { status: fault.status ?? 400, text };
  } catch {
    return null;
  }
}

/** An answer as it goes on in a stream that has begun. */
async function* eventsOf({ status, body }: VendorAnswer): AsyncGenerator<Buffer, void, undefined> {
  if (typeof body !== 'string') {
    yield* body;
    return;
  }
  const { message } = refusal(status, body);
  const event = status < 300 ? body : JSON.stringify({ error: { message, code: status } });
  yield Buffer.from(`data: ${event.replaceAll('\n', ' ')}\n\n`);
}
