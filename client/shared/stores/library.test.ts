// @vitest-environment jsdom
import { createPinia, setActivePinia } from 'pinia';
import { expect, test, vi } from 'vitest';
import type { LibraryEdge } from '../../../server/shared/records/libraries.ts';
import { api } from '../api/index.ts';
import { useLibraryStore } from './library.ts';

test('an edge that is drawn while another one is saved doesn’t take its place', async () => {
  setActivePinia(createPinia());
  let stored: LibraryEdge[] = [];
  vi.spyOn(api, 'getLibraryGraph').mockImplementation(async () => ({ nodes: [], edges: stored }));
  vi.spyOn(api, 'saveLibraryGraphEdges').mockImplementation(async (_id, edges) => {
    stored = edges;
  });
  const { changeGraphEdges } = useLibraryStore();
  const draw = (source: string, target: string) =>
    changeGraphEdges('tents', edges => [...edges, { source, target, type: 'manual' }]);
  await Promise.all([draw('a', 'b'), draw('b', 'c')]);
  expect(stored.map(({ source, target }) => source + target)).toEqual(['ab', 'bc']);
});
