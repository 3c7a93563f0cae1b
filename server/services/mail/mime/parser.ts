import { Transform, type TransformCallback } from 'node:stream';
import type { MailParser } from 'mailparser';
import { encodingOf, knownEncoding } from '../../../shared/encoding.ts';
import { asUtf8 } from './rawHeader.ts';

/** The parts of the parser that read texts, which it has for itself. */
interface Inside {
  createNode: (part: unknown) => { charset?: string };
  decoder: { decodeStream: (charset: string) => Transform };
  libmime: { decodeHeader: (line: string) => unknown };
}

/** A parser that finds out how texts are written, and takes no more time over them than they are worth. */
export async function createParser(maxTextLength: number): Promise<MailParser> {
  const { MailParser } = await import('mailparser');
  const parser = new MailParser({
    skipImageLinks: true,
    maxHeadSize: 1024 * 1024,
    maxChildNodes: 1000,
    maxHtmlLengthToParse: maxTextLength,
    checksumAlgo: false,
  });
  // It makes HTML of every text, which takes half a minute for 50 MB; no more than this is kept.
  const toHtml = parser.textToHtml.bind(parser);
  let left = maxTextLength;
  parser.textToHtml = text => {
    const part = text.slice(0, left);
    left -= part.length;
    return toHtml(part);
  };
  const inside = parser as unknown as Inside;
  const decodeHeader = inside.libmime.decodeHeader.bind(inside.libmime);
  inside.libmime.decodeHeader = line => decodeHeader(asUtf8(line));

  // It asks for a decoder only where something else than UTF-8 is declared.
  const createNode = inside.createNode.bind(parser);
  inside.createNode = part => {
    const node = createNode(part);
    node.charset = `${DECLARED}${node.charset ?? ''}`;
    return node;
  };
  const decodeStream = inside.decoder.decodeStream.bind(inside.decoder);
  inside.decoder.decodeStream = charset => new TextReader(charset.slice(DECLARED.length), decodeStream);
  return parser;
}

const DECLARED = 'declared:';

/** Makes UTF-8 of a text once all of it is there. */
class TextReader extends Transform {
  readonly #declared: string;
  readonly #decodeRare: (charset: string) => Transform;
  readonly #chunks: Buffer[] = [];

  /** `decodeRare` knows some encodings that this computer doesn't, and takes all other names for UTF-8. */
  constructor(declared: string, decodeRare: (charset: string) => Transform) {
    super();
    this.#declared = declared;
    this.#decodeRare = decodeRare;
  }

  override _transform(chunk: Buffer, _encoding: string, done: TransformCallback): void {
    this.#chunks.push(chunk);
    done();
  }

  override _flush(done: TransformCallback): void {
    this.#read(Buffer.concat(this.#chunks)).then(text => done(null, text), done);
  }

  async #read(bytes: Buffer): Promise<Buffer> {
    if (this.#declared && !knownEncoding(this.#declared)) {
      const stream = this.#decodeRare(this.#declared);
      stream.end(bytes);
      const text = Buffer.concat(await stream.toArray());
      if (!text.includes('\ufffd')) return text;
    }
    const encoding = encodingOf(bytes, this.#declared);
    return encoding === 'utf-8' ? bytes : Buffer.from(new TextDecoder(encoding).decode(bytes));
  }
}
