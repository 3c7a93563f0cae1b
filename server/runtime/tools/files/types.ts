/** What else than plain text agents can read. */
export interface AgentFiles {
  /** The text of a Word, Excel, PowerPoint or PDF file; a scan has none. */
  readDocument: (path: string) => Promise<string>;
}
