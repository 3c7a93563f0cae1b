import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { PassThrough, Readable } from 'node:stream';

/**
 * What stands at a path of an archive: a file of the disk, a text (in one piece or many), or nothing, for a folder. With
 * both, the text stands there with the rights of the file.
 */
export interface ArchiveMember {
  path: string;
  file?: string;
  text?: string | Buffer | Iterable<string>;
}

type Members = Iterable<ArchiveMember> | AsyncIterable<ArchiveMember>;

const COMPRESSION_LEVEL = 6;

/** An archive that is built while it is read. Its stream ends with an error if a member can't be read. */
export function packArchive(members: Members): Readable {
  const output = new PassThrough();
  addAll(output, members).catch(error => output.destroy(error));
  return output;
}

async function addAll(output: PassThrough, members: Members): Promise<void> {
  const { ZipFile } = await import('yazl');
  const archive = new ZipFile();
  archive.on('error', error => output.destroy(error));
  archive.outputStream.pipe(output);
  // Of a download that is cancelled, nobody else would close the file.
  let current: Readable | undefined;
  output.once('close', () => current?.destroy());

  for await (const { path, file, text } of members) {
    if (output.destroyed) return;
    if (file === undefined && text === undefined) {
      archive.addEmptyDirectory(path);
      continue;
    }
    const { mtime, mode } = file === undefined ? {} : await stat(file);
    const options = { ...(file !== undefined && { mtime, mode }), compressionLevel: COMPRESSION_LEVEL };
    archive.addReadStreamLazy(path, options, open => {
      if (output.destroyed) return;
      current =
        text === undefined
          ? createReadStream(file!)
          : Readable.from(typeof text === 'string' || Buffer.isBuffer(text) ? [text] : text);
      current.on('error', error => output.destroy(error));
      open(null, current);
    });
  }
  archive.end();
}
