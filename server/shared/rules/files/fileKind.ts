export type FileKind = 'text' | 'pdf' | 'docx' | 'spreadsheet' | 'presentation' | 'image' | 'unsupported';

const EXTENSIONS: Record<Exclude<FileKind, 'unsupported'>, string> = {
  text: '.txt .md .markdown .json .jsonl .ndjson .csv .log .py .js .ts .html .css .yaml .yml .xml .sql .sh .ini .toml .srt .vtt',
  pdf: '.pdf',
  docx: '.docx',
  spreadsheet: '.xlsx .xls',
  presentation: '.pptx .ppt',
  image: '.png .jpg .jpeg .gif .bmp .webp',
};

const KINDS = new Map(
  Object.entries(EXTENSIONS).flatMap(([kind, list]) =>
    list.split(' ').map(extension => [extension, kind as FileKind] as const),
  ),
);

/** How a file is read, by its name. Unsupported ones stay where they are and are never searched. */
export const fileKind = (file: string): FileKind =>
  KINDS.get(/[^/\\](\.[^./\\]+)$/.exec(file)?.[1]?.toLowerCase() ?? '') ?? 'unsupported';
