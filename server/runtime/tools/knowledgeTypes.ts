/** What an agent remembers of its past turns. */
export interface AgentMemory {
  /** Whether memories can be found. They can't before the embedding models are there. */
  canRecall: () => boolean;
  recall: (agentId: string, query: string, options: { limit?: number }) => Promise<{ content: string }[]>;
}

export interface FoundDocument {
  id: string;
  /** The path of its folder; empty at the top. */
  folder: string;
}

/**
 * The documents that agents share with the user. Each change is announced and searchable when the promise settles;
 * where the search index fails, that is made up for later.
 */
export interface AgentDocuments {
  /** The path that a folder has when its name is made safe, empty for the top; null when it can be none. */
  cleanFolder: (path: unknown) => string | null;
  list: () => Promise<(FoundDocument & { title: string })[]>;
  find: (id: string) => FoundDocument | null;
  titleOf: (content: string, id: string) => string;
  read: (id: string) => string;
  /** Answers the new id. */
  create: (document: { title: string; content: string; folder: string }) => Promise<string>;
  write: (id: string, content: string) => Promise<void>;
  move: (id: string, folder: string) => Promise<void>;
  remove: (id: string) => Promise<void>;
  makeFolder: (path: string) => void;
  search: (
    query: string,
    limit: number,
  ) => Promise<{ docId: string; title: string; score: number | null; text: string }[]>;
}
