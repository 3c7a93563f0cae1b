// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { isDeclaredPermissionRequest } from './permissions.ts';

/**
 * `knowledge` isn't declared, and '/tmp' is declared for reading alone; the refusals below rest on
 * both.
 */
const permissions = {
  network: true,
  media: true,
  saveAs: true,
  agents: ['x', 'y'],
  fs: [
    { path: '/tmp', access: 'read' as const },
    { path: '~/a', access: 'read-write' as const },
  ],
  runtimeExternal: ['api'],
};

// Each row holds the expected verdict and the request. A single undeclared wish refuses the whole
// request, as `network` together with `knowledge` shows. 'workspace' passes though `fs` doesn't
// list it, and `constructor` fails although objects inherit that name.
test.each([
  [true, { network: true }],
  [true, { network: false, media: 'ask', saveAs: 'allow' }],
  [true, { agents: ['x'], runtimeExternal: ['api'] }],
  [true, { fs: [{ path: '/tmp', access: 'read' }] }],
  [true, { fs: [{ path: 'workspace', access: 'read-write' }] }],
  [false, undefined],
  [false, {}],
  [false, [{ network: true }]],
  [false, { knowledge: true }],
  [false, { network: true, knowledge: true }],
  [false, { network: 'allow' }],
  [false, { saveAs: 'deny' }],
  [false, { agents: '*' }],
  [false, { agents: ['x', 'z'] }],
  [false, { fs: [{ path: '/tmp', access: 'read-write' }] }],
  [false, { fs: [{ path: '/etc', access: 'read' }] }],
  [false, { runtimeExternal: ['other'] }],
  [false, { constructor: true }],
])('%s: the page may ask for %j', (isDeclared, request) => {
  expect(isDeclaredPermissionRequest({ permissions }, request)).toBe(isDeclared);
});

test('who declares all agents may ask for any', () => {
  const all = { permissions: { agents: '*' as const } };
  // The star itself passes only against a declared star; the list of agents above refuses it.
  expect(isDeclaredPermissionRequest(all, { agents: '*' })).toBe(true);
  expect(isDeclaredPermissionRequest(all, { agents: ['z'] })).toBe(true);
});
