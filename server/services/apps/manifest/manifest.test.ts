/*
 * Runs the readers of the manifest on literal declarations and compares what they return with the
 * completed form. Some comparisons are exact, while others name just the fields that matter, so an
 * added default breaks the former but not the latter. One test also looks at its input afterwards,
 * as reading must not change what is stored.
 */
import { expect, test } from 'vitest';
import { formatVersionFor, normalizeRuntime, normalizeUi, primaryProcess, readInputs } from './index.ts';

const web = (source: string, entry: string, renderer = 'iframe') => ({
  type: 'web',
  source,
  entry,
  renderer,
});

// Each row holds a page as declared, the runtime beside it and the page expected. The two browser
// rows differ in the runtime alone: with {} the path /app counts as served by the app, with null
// as remote.
test.each<[object, unknown, unknown]>([
  [{ type: 'composed', title: 'x' }, null, { type: 'composed', entry: 'ui/app.json' }],
  [{ type: 'web', source: 'runtime' }, null, web('runtime', '/')],
  [{ type: 'web' }, null, web(undefined!, '')],
  [
    { type: 'external', entry: 'ui-vendor/site/index.html' },
    null,
    web('bundled', 'ui-vendor/site/index.html'),
  ],
  [{ type: 'external', entry: 'https://example.org' }, null, web('remote', 'https://example.org')],
  [{ type: 'browser', entry: '/app' }, {}, web('runtime', '/app', 'webview')],
  [{ type: 'browser', entry: '/app' }, null, web('remote', '/app', 'webview')],
  [{ type: 'none', entry: 1 }, null, { type: 'none', entry: 1 }],
])('reads the page %j', (ui, runtime, page) => {
  expect(normalizeUi(ui, runtime)).toEqual(page);
});

test('reads programs in both forms', () => {
  const sha256 = 'a'.repeat(64);
  // The second file has no path and must vanish; the first is expected without its leading
  // runtime/.
  const native = [{ path: 'runtime/lib/a.node', platform: 'win-x64', sha256 }, { platform: 'win-x64' }];
  const older = normalizeRuntime({
    kind: 'node',
    main: 'runtime/app.js',
    platforms: ['win-x64', 'darwin-x64'],
    native,
  });
  const plain = { root: 'runtime', entry: 'app.js', args: [] };
  expect(older).toMatchObject({
    primary: 'main',
    processes: [
      {
        packages: {
          'win-x64': { ...plain, artifacts: [{ path: 'lib/a.node', sha256 }] },
          'darwin-x64': plain,
        },
        readiness: { type: 'http', path: '/health', timeoutMs: 30_000 },
        capabilities: ['addons'],
      },
    ],
  });
  // The platform is passed in, so the result doesn't depend on the computer that runs the test.
  expect(normalizeRuntime({}, 'win-x64')?.processes[0]?.packages).toEqual({
    'win-x64': { ...plain, entry: 'server.js' },
  });

  const declared = {
    processes: [{ id: 'job', kind: 'one-shot' }, { id: 'web', kind: 'service', port: false }, null],
  };
  // The port false must survive the default, and null among the processes is completed like an
  // empty record.
  expect(normalizeRuntime(declared)).toMatchObject({
    primary: 'web',
    processes: [
      { readiness: { type: 'exit' } },
      { port: false, readiness: { type: 'http' }, packages: {} },
      {},
    ],
  });
  expect(primaryProcess(declared)).toMatchObject({ id: 'web' });
  expect(primaryProcess({ processes: [{ id: 'job', kind: 'one-shot' }] })).toBeNull();
  // What they read stays as it was stored.
  expect(declared.processes[0]).toEqual({ id: 'job', kind: 'one-shot' });
});

test('a package is written in the oldest form that holds the app', () => {
  const kinds = [
    {},
    { runtime: { kind: 'node' } },
    { runtime: { external: [] } },
    { verification: { checks: [] } },
  ];
  // An empty external list is enough for 5.
  expect(kinds.map(formatVersionFor)).toEqual([3, 4, 5, 5]);
});

test('fields of a form are stored whole, and those without a key not at all', () => {
  const inputs = [
    { key: ' topic ', type: 'date', default: 0 },
    { key: 'tone', type: 'select', options: [1, ''] },
    { key: ' ' },
    null,
  ];
  // The default 0 is kept, and the label falls back to the key before it was trimmed.
  expect(readInputs(inputs)).toEqual([
    { key: 'topic', label: ' topic ', type: 'text', required: false, default: 0 },
    { key: 'tone', label: 'tone', type: 'select', required: false, options: ['1'] },
  ]);
  expect(readInputs('topic')).toEqual([]);
});
