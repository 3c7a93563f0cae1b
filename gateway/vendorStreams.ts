import { Transform } from 'node:stream';
import { realSecrets } from '../server/shared/hideSecrets.ts';
import { MAX_ANSWER_BYTES, TOO_LARGE } from '../server/shared/modelAnswer.ts';
import { GatewayError } from './models.ts';

/**
 * Hides secrets in what passes through, also those that arrive in pieces. Only what may be the beginning of one
 * waits for the next piece.
 */
export function hideInStream(secrets: string[]): Transform {
  // One character a byte: pieces may end in the middle of a character.
  const hidden = realSecrets(secrets).map(secret => Buffer.from(secret).toString('latin1'));
  let held = '';
  return new Transform({
    transform(chunk: Buffer, _encoding, done) {
      const arrived = held + chunk.toString('latin1');
      const text = hidden.reduce((rest, secret) => rest.replaceAll(secret, '***'), arrived);
      const end = text.length - Math.max(0, ...hidden.map(secret => beginningAtEnd(text, secret)));
      held = text.slice(end);
      done(null, Buffer.from(text.slice(0, end), 'latin1'));
    },
    flush: done => done(null, Buffer.from(held, 'latin1')),
  });
}

/** How much of a secret's beginning the text ends with. */
function beginningAtEnd(text: string, secret: string): number {
  let length = Math.min(secret.length - 1, text.length);
  while (length > 0 && !text.endsWith(secret.slice(0, length))) length--;
  return length;
}

/** Ends a stream that never ends its line: whoever reads it by lines would keep all of it. */
export function limitLines(): Transform {
  let length = 0;
  return new Transform({
    transform(chunk: Buffer, _encoding, done) {
      const lineEnd = chunk.lastIndexOf('\n');
      length = lineEnd < 0 ? length + chunk.length : chunk.length - lineEnd - 1;
      if (length > MAX_ANSWER_BYTES) done(new GatewayError(400, TOO_LARGE));
      else done(null, chunk);
    },
  });
}
