// @vitest-environment jsdom
import { expect, test } from 'vitest';
import {
  addCheck,
  addExternal,
  addProcess,
  completeRuntime,
  isRuntimeFile,
  newRuntime,
  renameExternal,
  renameProcess,
} from './runtime.ts';

const PLATFORM = 'darwin-arm64';

test('programs begin with a service that works', () => {
  const runtime = newRuntime();
  // While programs are off this changes nothing.
  completeRuntime(runtime, PLATFORM);
  expect(runtime.processes).toEqual([]);
  runtime.isOn = true;
  completeRuntime(runtime, PLATFORM);
  expect(runtime).toMatchObject({ primary: 'web', processes: [{ id: 'web', kind: 'service' }] });
  expect(runtime.files['runtime/server.js']).toContain('business-ok');

  addProcess(runtime, PLATFORM);
  expect(runtime.processes[1]).toMatchObject({ id: 'process-2', kind: 'worker', port: false });
  // Only the worker is left, and primary has to be a service, so it becomes empty.
  runtime.processes.shift();
  completeRuntime(runtime, PLATFORM);
  expect(runtime.primary).toBe('');
});

test('a program that came with the app is never replaced by the sample', () => {
  const runtime = { ...newRuntime(), isOn: true };
  completeRuntime(runtime, PLATFORM);
  // One that is too large isn't sent to the editor.
  runtime.files = {};
  // completeRuntime writes the sample only along with a newly made process; one exists already, so
  // the emptied files stay empty.
  completeRuntime(runtime, PLATFORM);
  expect(runtime.files).toEqual({});
});

test('what names a program or a resource goes along with its new name', () => {
  const runtime = { ...newRuntime(), isOn: true };
  completeRuntime(runtime, PLATFORM);
  // The check takes the primary program, web, as its component, and so has to follow the new name.
  addCheck(runtime, 'http');
  renameProcess(runtime, runtime.processes[0]!, 'api');
  expect(runtime).toMatchObject({ primary: 'api', checks: [{ id: 'check-1', component: 'api' }] });

  addExternal(runtime, 'project');
  runtime.bindings['external-1'] = '/x';
  runtime.authorised.push('external-1');
  runtime.processes[0]!.packages[PLATFORM]!.external = 'external-1';
  // The path follows only because it is still the template made from the old id; a path typed by
  // hand would stay.
  renameExternal(runtime, runtime.external[0]!, 'art');
  expect(runtime).toMatchObject({
    external: [{ id: 'art', path: '{{external.art}}' }],
    bindings: { art: '/x' },
    authorised: ['art'],
    processes: [{ packages: { [PLATFORM]: { external: 'art' } } }],
  });
});

// Something must follow runtime/, made of word characters, dots, slashes and hyphens. That pattern
// alone would let .. and node_modules through, so both are ruled out separately.
test.each([
  ['runtime/helper.js', true],
  ['runtime/', false],
  ['server.js', false],
  ['runtime/../x.js', false],
  ['runtime/node_modules/x.js', false],
  ['runtime/a b.js', false],
])('%s can be a file of the programs: %s', (path, isOne) => {
  expect(isRuntimeFile(path)).toBe(isOne);
});
