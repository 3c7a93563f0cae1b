// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { newDraft, payloadOf, permissionsOf, toggleJob } from './draft.ts';
import { bindForm, newBlock, targetOf } from './page.ts';
import { addExternal, hideKeys, removeExternal, typeKey } from './runtime.ts';

const draft = (changes: object = {}) => Object.assign(newDraft('Topic'), changes);

test('an app asks for what it uses, and for nothing else', () => {
  expect(permissionsOf(draft())).toBeNull();
  const page = draft();
  const chat = newBlock(page.page, 'ChatPanel', { fieldLabel: '', hasWorkflow: false });
  chat.props!.agent = 'iris';
  // newBlock only draws an id that is free on the page; agentsOf finds the block once it stands in
  // the layout.
  Object.assign(page.page.layout, { children: [chat] });
  // 'iris' is ticked here and also named by the chat; the two lists are joined through a Set, so
  // it comes out once.
  page.permissions.agents = ['ben', 'iris'];
  page.permissions.fs = [
    { path: ' ~/a ', access: 'read' },
    { path: ' ', access: 'read' },
  ];
  // A composed page is no webview, so this tick is left out of what is asked.
  page.permissions.web = ['media'];
  expect(permissionsOf(page)).toEqual({
    agents: ['ben', 'iris'],
    fs: [
      { path: 'workspace', access: 'read-write' },
      { path: '~/a', access: 'read' },
    ],
  });
  // These only a web page that agents may operate can have.
  const web = draft({
    kind: 'web',
    web: { source: 'remote', entry: 'https://a.example', renderer: 'webview' },
  });
  // Network isn't ticked: the remote source alone makes needsNetwork true.
  Object.assign(web.permissions, { browser: true, web: ['media'] });
  expect(permissionsOf(web)).toEqual({ network: true, browser: true, media: true });
});

test('a key for an outside resource is asked for once', () => {
  const app = draft({ kind: 'none', jobs: ['b', 'a', 'c'] });
  app.runtime.isOn = true;
  addExternal(app.runtime, 'api');
  Object.assign(app.runtime.external[0]!, { credentialInput: ' TOKEN ' });
  const payload = payloadOf(app);
  expect(payload.inputs).toMatchObject([{ key: 'topic' }, { key: 'TOKEN', required: true, default: '' }]);
  // inputsOf adds the field to a filtered copy, so the draft keeps its one input and later
  // payloads don't pile up.
  expect(app.inputs).toHaveLength(1);
  expect(payload.workflows).toEqual([
    { jobId: 'b', alias: 'default' },
    { jobId: 'a', alias: 'wf-2' },
    { jobId: 'c', alias: 'wf-3' },
  ]);
  expect(payload).not.toHaveProperty('uiSchema');
});

test('the field of a key goes with the resource that has used it', () => {
  const fields = ['KEY', 'OTHER'].map(key => ({ key, label: key, type: 'text', default: '***' }));
  // OTHER holds a masked value that no API names, so inputsOf drops it; topic has no default and
  // stays.
  const app = draft({ kind: 'none', jobs: ['a'], inputs: [{ key: 'topic' }, ...fields] });
  app.runtime.isOn = true;
  addExternal(app.runtime, 'api');
  typeKey(app.runtime, Object.assign(app.runtime.external[0]!, { credentialInput: 'KEY' }) as never, 'new');
  expect(payloadOf(app).inputs).toMatchObject([{ key: 'topic' }, { key: 'KEY', default: 'new' }]);
  // The typed key equals the saved one, so it is deleted and the masked default shows through
  // again.
  hideKeys(app.runtime, { KEY: 'new' });
  expect(payloadOf(app).inputs).toMatchObject([{ key: 'topic' }, { key: 'KEY', default: '***' }]);
  removeExternal(app.runtime, app.runtime.external[0]!);
  expect(payloadOf(app).inputs).toEqual([{ key: 'topic' }]);
});

// Names go by place: when a leaves, b turns from wf-2 into the empty name and c from wf-3 into
// wf-2. A form whose own job leaves loses its target.
test.each([
  ['a', 'c', 'wf-2'],
  ['b', 'b', undefined],
  ['a', 'a', undefined],
  ['c', 'b', 'wf-2'],
])('when job %s leaves, a form that runs %s runs %s', (leaving, run, target) => {
  const app = draft({ jobs: ['a', 'b', 'c'] });
  const form = newBlock(app.page, 'Form', { fieldLabel: '', hasWorkflow: true });
  bindForm(form, { a: '', b: 'wf-2', c: 'wf-3' }[run]!);
  Object.assign(app.page.layout, { children: [form] });
  toggleJob(app, leaving);
  expect(targetOf(form)).toBe(target);
});

test('a form whose only workflow leaves runs the next one that comes', () => {
  const app = draft({ jobs: ['a'] });
  const form = newBlock(app.page, 'Form', { fieldLabel: '', hasWorkflow: true });
  Object.assign(app.page.layout, { children: [form] });
  // With no job left toggleJob skips the renaming, so the form keeps its empty target, which then
  // means b.
  for (const id of ['a', 'b']) toggleJob(app, id);
  expect([app.jobs, targetOf(form)]).toEqual([['b'], '']);
});

test('what the author ticks anew is allowed, and nothing else', () => {
  const app = newDraft('');
  Object.assign(app.permissions, { network: true, knowledge: true, fs: [{ path: '/data', access: 'read' }] });
  const before = { permissions: { network: true } };
  // Network was asked for before, so it isn't granted anew; runtimeExternal is there in any case,
  // empty while programs are off.
  const granted = { knowledge: true, fs: [{ path: '/data', access: 'read' }], runtimeExternal: [] };
  expect(payloadOf(app, before).granted).toEqual(granted);
  expect(payloadOf(app).granted).toEqual({ runtimeExternal: [] });
});
