import type { Database } from 'better-sqlite3';
import { addChunks, deleteChunksByLibrary, vectorTable } from './chunks.ts';
import {
  type Channel,
  type ChunkRow,
  DIM,
  EMBED_VERSION,
  type VectorExportEnvelope,
  type VectorExportRow,
} from './records.ts';
import { vectorOf } from './search.ts';

export function exportChunksByLibrary(db: Database, libraryId: string): VectorExportEnvelope {
  const channels: Channel[] = ['text', 'image'];
  const rows = channels.flatMap(channel =>
    (
      db
        .prepare(
          `SELECT id, chunks.library_id, entry_id, text, source_path, media_type, channel, created_at, embedding
           FROM chunks JOIN ${vectorTable(channel)} AS stored ON stored.rowid = chunks.rowid
           WHERE chunks.library_id = ? ORDER BY chunks.rowid`,
        )
        .all(libraryId) as (VectorExportRow & { embedding: Buffer })[]
    ).map(({ embedding, ...row }) => ({ ...row, channel, vector_b64: embedding.toString('base64') })),
  );
  return { embed_version: EMBED_VERSION, rows };
}

/** Replaces a library's chunks by those of a package; answers how many, 0 when their vectors are of another kind. */
export function importChunks(db: Database, libraryId: string, envelope: VectorExportEnvelope): number {
  if (!Array.isArray(envelope?.rows) || envelope.embed_version !== EMBED_VERSION) {
    const version = envelope?.embed_version ?? '旧格式';
    console.warn(`[VectorStore] 导入向量版本不匹配已丢弃（期望 ${EMBED_VERSION}，实际 ${version}）`);
    return 0;
  }
  if (envelope.rows.length === 0) return 0;
  const rows = envelope.rows.map(
    ({ vector_b64, ...row }): ChunkRow => ({
      ...row,
      library_id: libraryId,
      vector: decodeVector(vector_b64),
    }),
  );
  db.transaction(() => {
    deleteChunksByLibrary(db, libraryId);
    addChunks(db, rows);
  })();
  return rows.length;
}

function decodeVector(base64: string): Float32Array {
  const vector = vectorOf(Buffer.from(base64, 'base64'));
  if (vector.length < DIM) throw new Error(`A vector has ${vector.length} numbers in place of ${DIM}`);
  return vector.subarray(0, DIM);
}
