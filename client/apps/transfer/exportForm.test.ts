// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { AppScan } from '../../../server/shared/records/appPackages.ts';
import { countBundled, decisionsOf, exportForm } from './exportForm.ts';

const NOTHING: AppScan = { paths: [], mcpServers: [], skills: [], libraries: [], docs: [], sensitive: [] };
const pathsOf = (...paths: string[]) => ({
  ...NOTHING,
  paths: paths.map(path => ({ path, occurrences: [] })),
});

test('each path gets a variable of its own, which no input has', () => {
  // The second data is taken and becomes data_2. Only the last extension goes, so Price
  // List.v2.XLSX gives price_list_v2; a leading digit gets p_, a name without letters or digits
  // falls back to path, and topic already belongs to an input.
  const scan = pathsOf('/a/data', '/b/data', 'C:\\x\\Price List.v2.XLSX', '/x/2025.csv', '/x/…', '/x/topic');
  const names = exportForm(scan, ['topic']).paths.map(({ varName }) => varName);
  expect(names).toEqual(['data', 'data_2', 'price_list_v2', 'p_2025', 'path', 'topic_2']);
});

test('only what was chosen goes along', () => {
  const size = { sizeBytes: 1 };
  const form = exportForm(
    {
      ...pathsOf('/a'),
      mcpServers: [{ id: 'm', name: 'M', transport: 'stdio', suggested: true }],
      skills: [{ name: 's', suggested: false, ...size }],
      docs: ['one', 'two'].map(id => ({ id, folder: '', title: id, ...size })),
    },
    [],
  );
  form.paths[0]!.action = 'relative';
  // Mixes an ASCII comma, a full-width comma and a double space, each of which must part names
  // without leaving empty ones.
  form.mcpServers[0]!.keepEnv = 'A, B，C  D';
  form.docs[1]!.bundle = true;
  form.attachments = '\n /x/file \n\n';
  // One relative path, one attachment, the suggested server and the second document; the skill
  // wasn't suggested and stays out.
  expect(countBundled(form)).toBe(4);
  expect(decisionsOf(form)).toEqual({
    paths: [{ path: '/a', action: 'relative', varName: 'a' }],
    mcp: [{ id: 'm', bundle: true, keepEnv: ['A', 'B', 'C', 'D'] }],
    skills: [{ name: 's', bundle: false }],
    libraries: [],
    docs: [{ id: 'two' }],
    sensitive: [],
    attachments: ['/x/file'],
  });
});
