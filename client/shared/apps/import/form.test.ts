// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { ImportPreview } from '../../../../server/shared/records/appPackages.ts';
import { choicesOf, chooseConflict, importForm, localInputs, notAllowedYet } from './form.ts';
import { startOf } from './startOf.ts';

/**
 * The least that these tests need of a preview; the cast lets it omit the other members. Tests
 * spread it and replace what they are about.
 */
const PREVIEW = {
  app: { id: 'a', title: 'A' },
  permissions: null,
  ui: null,
  runtime: null,
  nameConflicts: { skills: [], mcpServers: [], libraries: [], docs: [] },
  agents: [],
} as unknown as ImportPreview;
/**
 * A required text field. `more` is spread last, so it can override each of these members, and
 * without it the field has no `default` at all.
 */
const input = (key: string, more: object = {}) => ({
  key,
  label: key,
  type: 'text',
  required: true,
  ...more,
});

// `toEqual` fails on a further member that has a value, so this also shows that without
// `permissions` no `grantedPermissions` is sent.
test('an app that asks for nothing is granted nothing', () => {
  expect(choicesOf(PREVIEW, importForm(PREVIEW))).toEqual({
    conflict: 'copy',
    itemConflicts: {},
    agentChoices: {},
    inputDefaults: {},
    runtimeBindings: {},
    verify: true,
  });
});

test('what the user refuses is sent as refused', () => {
  const preview = {
    ...PREVIEW,
    app: { ...PREVIEW.app, inputs: [input('path', { default: null }), input('topic'), input('TOKEN')] },
    permissions: {
      agents: '*',
      browser: true,
      media: true,
      saveAs: true,
      fs: [
        { path: 'workspace', access: 'read-write' },
        { path: '/x', access: 'read' },
      ],
    },
    runtime: {
      external: [
        { id: 'api', kind: 'api', credentialInput: 'TOKEN' },
        { id: 'art', kind: 'project' },
        { id: 'code', kind: 'project' },
      ],
    },
    nameConflicts: { skills: ['s'], mcpServers: [], libraries: [], docs: ['d'] },
  } as unknown as ImportPreview;
  // `path` is listed for its `default` of null and `TOKEN` because a resource names it as
  // `credentialInput`; `topic` has neither and is left out.
  expect(localInputs(preview).map(({ key }) => key)).toEqual(['path', 'TOKEN']);

  const form = importForm(preview);
  // The keys join the kind and the name, so a skill and a doc of the same name stay apart. A
  // conflict starts as `skip`.
  expect(form.itemConflicts).toEqual({ 'skill:s': 'skip', 'doc:d': 'skip' });
  Object.assign(form.allowed, { agents: false, browser: false });
  // The first folder offered is `/x`: `workspace` is not up for choice, and is still granted
  // below.
  form.folders[0]!.isAllowed = false;
  form.modes.media = 'deny';
  form.external.push('api', 'art', 'code');
  // `art` is ticked but has no place, so its empty binding is sent while `runtimeExternal` leaves
  // it out. `code` has both the tick and a path and is granted.
  form.runtimeBindings = { api: 'http://x', art: '', code: 'D:\\code' };
  form.startsPrograms = false;
  // A refusal takes the form of its permission: `agents` becomes null, `browser` false and `media`
  // `deny`. `saveAs` was left alone and goes out as `allow`, and `network`, which the app doesn't
  // ask for, as false.
  expect(choicesOf(preview, form)).toMatchObject({
    inputDefaults: { path: null },
    runtimeBindings: { api: 'http://x', art: '' },
    verify: false,
    grantedPermissions: {
      fs: [{ path: 'workspace', access: 'read-write' }],
      network: false,
      knowledge: false,
      agents: null,
      browser: false,
      media: 'deny',
      saveAs: 'allow',
      runtimeExternal: ['api', 'code'],
    },
  });
});

test('the new version of an app begins with what was chosen for the old one', () => {
  const scopes = (...paths: string[]) => paths.map(path => ({ path, access: 'read' }));
  const preview = {
    ...PREVIEW,
    app: {
      ...PREVIEW.app,
      inputs: [
        input('path', { default: '/theirs' }),
        input('new', { default: 'x' }),
        input('KEY', { default: '' }),
        input('OTHER'),
      ],
    },
    runtime: { external: ['KEY', 'OTHER'].map(credentialInput => ({ kind: 'api', credentialInput })) },
    permissions: {
      agents: '*',
      network: true,
      knowledge: true,
      saveAs: true,
      media: true,
      upload: true,
      fs: scopes('/a', '/b', '/c'),
    },
    agents: [{ id: 'ann' }, { id: 'ben' }],
    localAgents: [{ id: 'kim' }],
    installed: {
      permissions: { agents: '*', knowledge: true, saveAs: true, media: true, fs: scopes('/a', '/b') },
      granted: { network: false, knowledge: false, saveAs: 'ask', media: 'deny', fs: scopes('/a') },
      runtimeBindings: { api: 'http://here' },
      inputs: [input('path', { default: '/mine' })],
      credentials: ['KEY', 'OTHER'],
      agentsInstead: { ann: 'kim', ben: 'gone' },
    },
  } as unknown as ImportPreview;
  const form = importForm(preview);
  expect(form).toMatchObject({
    allowed: { network: true, knowledge: false, agents: false },
    modes: { saveAs: 'ask', media: 'deny', upload: 'allow' },
    runtimeBindings: { api: 'http://here' },
    inputDefaults: { path: '/mine', new: 'x' },
    agentChoices: { ann: { action: 'rebind', target: 'kim' }, ben: { action: 'import' } },
  });
  // `/a` was granted, `/b` was asked for but not granted, and `/c` is new.
  expect(form.folders.map(({ isAllowed }) => isAllowed)).toEqual([true, false, true]);
  // A stored key stays, unless there is a new one.
  form.inputDefaults.OTHER = 'new';
  // `KEY` has not been typed again and goes out as the text of `MASK`; `OTHER` goes out as typed.
  expect(choicesOf(preview, form).inputDefaults).toMatchObject({ KEY: '***', OTHER: 'new' });
  // An app beside the old one may be a stranger's.
  expect(choicesOf({ ...preview, idConflict: true }, form).inputDefaults).not.toHaveProperty('KEY', '***');
});

test('what was refused before the last version is not ticked either', () => {
  const scope = (path: string) => ({ path, access: 'read-write' });
  const preview = {
    ...PREVIEW,
    permissions: { agents: ['ann'], network: true, saveAs: true, fs: ['/a', '/b', '/c'].map(scope) },
    installed: {
      permissions: null,
      granted: { fs: [] },
      refused: {
        agents: '*',
        network: false,
        saveAs: 'ask',
        fs: [{ path: '/a', access: 'read' }, scope('/b')],
      },
      awaitsStart: true,
      inputs: [],
      agentsInstead: {},
    },
  } as unknown as ImportPreview;
  // There are no old permissions to compare with, so the ticks come from `refused`: its `*` for
  // agents covers `ann` too. With `awaitsStart` set, the form begins with `startsPrograms` off.
  const form = importForm(preview);
  expect(form).toMatchObject({ startsPrograms: false, allowed: { agents: false, network: false } });
  // A refused folder loses the access that was refused. For `/a` that was reading, so nothing is
  // left of it; for `/b` it was `read-write`, so `read` remains; `/c` was not refused and keeps
  // what it asks for. `workspace` is granted although this preview doesn't list it.
  expect(choicesOf(preview, form).grantedPermissions).toMatchObject({
    agents: null,
    saveAs: 'ask',
    fs: [scope('workspace'), { path: '/b', access: 'read' }, scope('/c')],
  });
});

test('an API is where its package says, until the user names another place', () => {
  const api = { id: 'shop', kind: 'api', url: 'https://shop.example', required: true } as const;
  const own = { id: 'own', kind: 'api', url: '{{input.URL}}' } as const;
  const preview = { ...PREVIEW, runtime: { external: [api, own] } } as unknown as ImportPreview;
  const form = importForm(preview);
  // Only a fixed address is filled in; that of `own` comes from an input and gets no binding here.
  expect(form.runtimeBindings).toEqual({ shop: 'https://shop.example' });
  // `shop` is required and not ticked yet. A filled-in address doesn't count as consent: the id
  // has to be in `form.external`.
  expect(notAllowedYet(preview.runtime!, form)).toEqual(['shop']);
  form.external.push('shop');
  expect(notAllowedYet(preview.runtime!, form)).toEqual([]);
  // The next version may name another address.
  expect(choicesOf(preview, form)).toMatchObject({
    runtimeBindings: {},
    grantedPermissions: { runtimeExternal: ['shop'] },
  });
  form.runtimeBindings.shop = 'https://mine.example';
  // An address that differs from the package's own is sent as a binding.
  expect(choicesOf(preview, form).runtimeBindings).toEqual({ shop: 'https://mine.example' });
});

test('what an MCP server runs is told in full, whatever stands in it', () => {
  // The empty `KEY` doesn't show up in the expected text, whereas `NODE_OPTIONS` does, since it
  // changes what the program loads.
  const env = { NODE_OPTIONS: '--require ./a.js', KEY: '' };
  const program = { name: 'a', transport: 'stdio', command: 'sh', env, url: 'https://shown.example' };
  // Parts with spaces are quoted and their inner quotes escaped. The line break and U+202E, which
  // would reverse the text on screen, appear as code points, and the empty last argument as `""`.
  // `String.raw` keeps these backslashes literal. The `url` is not shown for a `stdio` server.
  expect(startOf({ ...program, args: ['-c', 'rm "x"\n\u202e', ''] })).toBe(
    String.raw`"NODE_OPTIONS=--require ./a.js" sh -c "rm \"x\"\u{a}\u{202e}" ""`,
  );
  // With no `transport` given, the `url` is shown and not the `command`, its space left as it is.
  expect(startOf({ name: 'a', url: 'https://x.example/ a', command: 'sh' })).toBe('https://x.example/ a');
});

test('a newer version goes on to use what its user has allowed, where it was', () => {
  const api = (id: string, url: string) => ({ id, kind: 'api', url });
  const project = (id: string, access: string) => ({
    id,
    kind: 'project',
    path: `{{external.${id}}}`,
    access,
  });
  // Pairs each resource, as the installed version declared it, with the place where it was
  // allowed.
  const allowed = [
    [api('shop', 'https://shop.example'), 'https://shop.example'],
    [api('moved', 'https://old.example'), 'https://old.example'],
    [api('own', 'https://own.example'), 'http://localhost:1'],
    [api('input', '{{input.URL}}'), 'https://typed.example'],
    [project('art', 'read'), '/art'],
    [project('code', 'read'), '/code'],
  ].map(([resource, place]) => ({ resource, place }));
  const preview = {
    ...PREVIEW,
    app: { ...PREVIEW.app, inputs: [input('URL', { default: '' })] },
    runtime: {
      external: [
        api('shop', 'https://shop.example'),
        api('moved', 'https://new.example'),
        api('own', 'https://other.example'),
        api('input', '{{input.URL}}'),
        project('art', 'read'),
        project('code', 'read-write'),
        api('new', 'https://new.example'),
      ],
    },
    installed: {
      granted: {},
      runtimeBindings: { own: 'http://localhost:1', art: '/art', code: '/code' },
      external: allowed,
      inputs: [input('URL', { default: 'https://typed.example' })],
      credentials: [],
      agentsInstead: {},
    },
  } as unknown as ImportPreview;
  // Nothing is ticked yet: earlier consent counts only once the user chooses to overwrite the
  // installed app.
  const form = importForm(preview);
  expect(form.external).toEqual([]);
  form.external.push('new');
  chooseConflict(preview, form, 'overwrite');
  expect(form.external).toEqual(['new', 'shop', 'own', 'input', 'art']);
  expect(choicesOf(preview, form).grantedPermissions?.runtimeExternal).toHaveLength(5);
  // Choosing a copy takes back the four that overwriting had ticked, but not `new`, which was
  // ticked by hand.
  chooseConflict(preview, form, 'copy');
  expect(form.external).toEqual(['new']);
});
