import { textOf } from '../definition.ts';

/** The id of a document, also behind its folder, as kb_tree names it. */
export const documentId = (given: unknown): string => textOf(given).trim().split('/').at(-1)!;
