import { closeSync, openSync, readSync } from 'node:fs';
import { ToolRefusal } from '../definition.ts';

const HEAD_BYTES = 512;
const SAMPLE_CHARS = 64 * 1024;

interface Kind {
  name: string;
  /** How such files begin, with a sign for each byte. No text begins like that. */
  beginning: RegExp;
  /** What an agent can do with one. */
  advice?: string;
}

const KINDS: Kind[] = [
  {
    name: 'a picture',
    beginning:
      /^(\x89PNG|\xff\xd8\xff|GIF8[79]a.[\0-\x1f].[\0-\x1f]|BM.{4}\0{4}|RIFF.{4}WEBP|II\*\0|MM\0\*|8BPS\0|\0\0\x01\0|\0\0..ftyp(he|mif1|avif))/s,
    advice:
      'You see pictures that the user sends you in the chat. The words in this one can be searched once add_to_library has read it.',
  },
  {
    name: 'an archive',
    beginning:
      /^(!<arch>|PK(\x03\x04|\x05\x06|\x07\x08)|\x1f\x8b|7z\xbc\xaf\x27|Rar!\x1a|BZh\d1AY&SY|\xfd7zXZ\0|\x28\xb5\x2f\xfd|.{257}ustar(\0| {2}\0))/s,
    advice: 'Unpack it with a script, then read the files that were in it.',
  },
  {
    name: 'a program',
    beginning:
      /^(\x7fELF|MZ(\x90\0|.{60}\0\0)|\xca\xfe\xba\xbe|[\xce\xcf]\xfa\xed\xfe|\xfe\xed\xfa[\xce\xcf]|\0asm|..\r\n[\0-\x03]\0{3})/s,
  },
  {
    name: 'a sound or video file',
    beginning:
      /^(ID3[\x02-\x04]\0|RIFF.{4}(WAVE|AVI )|OggS\0|fLaC\0|\x1a\x45\xdf\xa3|\0\0..ftyp|\xff[\xf2\xf3\xfa\xfb])/s,
  },
  { name: 'a database', beginning: /^SQLite format 3\0/ },
  { name: 'a PDF file', beginning: /^%PDF-\d/, advice: 'It can be read under a name that ends in .pdf.' },
  {
    name: 'an office file of an old kind',
    beginning: /^\xd0\xcf\x11\xe0/,
    advice: 'It can be read once it was saved as .docx, .xlsx or .pptx.',
  },
];

/** Refuses a file whose first bytes say that it holds no text, and tells what it is. */
export function refuseOtherThanText(path: string): void {
  const file = openSync(path, 'r');
  const head = Buffer.alloc(HEAD_BYTES);
  const length = readSync(file, head);
  closeSync(file);
  const kind = describeBytes(head.subarray(0, length));
  if (kind) throw new ToolRefusal(`${path} is ${kind}`);
}

/** Null for what may be text. */
export function describeBytes(bytes: Buffer): string | null {
  const head = bytes.toString('latin1', 0, HEAD_BYTES);
  const kind = KINDS.find(({ beginning }) => beginning.test(head));
  return kind ? [`${kind.name}, not text.`, kind.advice].filter(Boolean).join(' ') : null;
}

/**
 * Whether signs are those of a text. Logs and tables hold control characters, too, but few kinds of them; a crash or
 * another encoding leaves zeros.
 */
export function isText(signs: string): boolean {
  const sample = signs.slice(0, SAMPLE_CHARS).replaceAll('\0', '');
  const odd = sample.match(/[\x01-\x08\x0e-\x1a\x1c-\x1f\x7f]/g) ?? [];
  return sample === '' ? signs === '' : odd.length * 25 < sample.length || new Set(odd).size < 8;
}
