import type { Picture } from '../../../runtime/embeddings/index.ts';

export type MediaType = 'text' | 'pdf' | 'docx' | 'xlsx' | 'pptx' | 'image' | 'unknown';

/** What a file says, and how it looks. */
export interface ParsedFile {
  /** In parts, as one long text would keep everything else waiting. */
  texts: string[];
  mediaType: MediaType;
  /** The pages of a PDF, or a picture itself. */
  pictures: ParsedPicture[];
}

export interface ParsedPicture {
  /** What could be read in it; null as long as text recognition can't start. */
  text: string | null;
  /** Null as long as nothing can make one. */
  vector: Float32Array | null;
}

/** Why a file can't be read. */
export type ReadFailure = 'damaged' | 'encrypted' | 'tooLarge' | 'tooSlow' | 'oldPresentation';

/** What there is in a file that the reading process has opened. */
export interface FileContent {
  mediaType: MediaType;
  /** The first part of its text; empty when all there is to read is on its pages. */
  text: string;
  /** How many parts there are. */
  partCount: number;
  pageCount: number;
}

export interface SeenPicture {
  text: string | null;
  picture: Picture;
}
