/** A document of the knowledge base. */
export interface DocEntry {
  id: string;
  title: string;
  /** The path of its folder with "/" between the names; empty for the top. */
  folder: string;
}

export interface Doc extends DocEntry {
  /** Markdown. */
  content: string;
  /** For a window of the page that asks: the number of the last text that it has stored here, if there is one. */
  lastSave?: number;
}

/** What lies directly in the top or in a folder: documents by title, folders by name. */
export interface DocTree {
  folders: DocFolder[];
  docs: DocEntry[];
}

export interface DocFolder extends DocTree {
  name: string;
  path: string;
}

export interface DocEvents {
  doc_created: DocEntry;
  doc_updated: { id: string; folder: string };
  doc_deleted: { id: string };
  docs_tree_changed:
    | { op: 'mkdir' | 'rmdir'; path: string }
    | { op: 'rename'; from: string; to: string }
    | { op: 'move'; docId: string; folder: string };
}
