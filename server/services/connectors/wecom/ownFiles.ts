import { tmpdir } from 'node:os';
import { resolve } from 'node:path';
import { leadsInto } from '../../../storage/places.ts';
import { refusal } from '../refusals.ts';

/** Here the tool reads and writes too, whatever its working folder is. */
const TEMPORARY = ['/tmp', tmpdir()];

/** An agent has the files of its own folder; the tool would also let it have what others keep in the temporary one. */
export function expectOwnFiles(args: string[], folder: string): void {
  const foreign = args.flatMap(textsIn).find(text => {
    const path = resolve(folder, text);
    return leadsInto(path, ...TEMPORARY) && !leadsInto(path, folder);
  });
  if (foreign) throw refusal('foreignFile', { path: foreign });
}

/** An argument may name a file by itself, after its option, or in JSON. */
function textsIn(arg: string): string[] {
  try {
    return stringsOf(JSON.parse(arg));
  } catch {
    return [arg, arg.replace(/^--?[\w-]+=/, '')];
  }
}

const stringsOf = (value: unknown): string[] =>
  typeof value === 'object' && value !== null ? Object.values(value).flatMap(stringsOf) : [String(value)];
