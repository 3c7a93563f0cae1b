/** What a company offers to its members: ready-made agents, cards, workflows, documents and libraries. */
export { importDocument, publishDocument } from './documents.ts';
export { fetchTemplate } from './download.ts';
export { gallery } from './gallery.ts';
export { importLibraryTemplate } from './libraries.ts';
export type { RelayAnswer } from './relay.ts';
