/** What stands at the top of a document: a paragraph, a list, a table. The editor never changes one, it replaces it. */
export interface EditorNode {
  type: { name: string };
  childCount: number;
  eq(other: this): boolean;
}

/** A block as it stands in the file. */
export interface StoredBlock<Node> {
  node: Node;
  text: string;
  /** What stands between it and the block before: blank lines, but also definitions, which the editor doesn't show. */
  before: string;
}

export interface StoredText<Node> {
  blocks: StoredBlock<Node>[];
  /** What follows the last block. */
  end: string;
}

/** What the editor makes of Markdown, and Markdown of what is in it. */
export interface Markdown<Node> {
  /** A block as the editor writes it, by which blocks are compared. */
  write: (node: Node) => string;
  /** The same for the file, without escapes that nobody needs; also for single lines of it. */
  writePlain: (node: Node) => string;
  plainLine: (line: string) => string;
  /** A text with the place of each block in it. */
  read: (text: string) => StoredText<Node>;
  /** The blocks of a text that comes from elsewhere. */
  readPasted: (text: string) => Node[];
}

export const BLANK_LINE = '\n\n';
/** How an empty paragraph between others outlives the file. */
export const EMPTY_PARAGRAPH = '<br />';
