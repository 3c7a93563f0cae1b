import type { PageDocument } from '../../../../server/shared/records/apps.ts';

/** Reads the document of a page, or says why the text is none. */
export function readPage(text: string): { page?: PageDocument; fault?: string } {
  try {
    const page = JSON.parse(text);
    const isPage =
      typeof page === 'object' && page && !Array.isArray(page) && typeof page.layout === 'object';
    return isPage && page.layout ? { page } : { fault: '{ "version": 1, "layout": { … } }' };
  } catch (error) {
    return { fault: (error as Error).message };
  }
}
