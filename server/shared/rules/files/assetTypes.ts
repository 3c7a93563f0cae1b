const TYPES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.svg': 'image/svg+xml',
  '.webp': 'image/webp',
  '.pdf': 'application/pdf',
  '.md': 'text/markdown',
  '.txt': 'text/plain',
};

/** The type of a file that is attached to a document. */
export function assetType(name: string): string {
  const [extension = ''] = /\.[^.]+$/.exec(name.toLowerCase()) ?? [];
  return TYPES[extension] ?? 'application/octet-stream';
}
