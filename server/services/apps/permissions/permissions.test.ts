/*
 * Exercises the permissions through the exports of index.ts, with jobs in the database and real
 * folders and links on disk. Most checks build an app from what it asks for and what was granted,
 * then compare the answer or the code of the refusal. The temporary folder, the database and the
 * saved tool servers are shared, so names made in one test are still there in the next.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { DATA_DIR } from '../../../config.ts';
import { attach, cloneJobAsCopy } from '../../../models/appWorkflows.ts';
import { initDb } from '../../../models/db.ts';
import { createJob, getJob } from '../../../models/job.ts';
import { createStep } from '../../../models/jobSteps.ts';
import type { AppGrants, FsScope } from '../../../shared/records/appPermissions.ts';
import type { AppMeta } from '../../../shared/records/apps.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { workspaceDir } from '../../../storage/appWorkspace.ts';
import { saveRuntime } from '../../../storage/settings/index.ts';
import {
  checkAgent,
  checkFs,
  effectiveGrants,
  mergeDeclaredGrants,
  mergeGrants,
  reconcileGrants,
  updateWebPermission,
} from './index.ts';

let outside: string;
beforeAll(() => {
  initDb();
  // The real path is taken because checkFs answers with links followed; where the system's
  // temporary folder is itself behind a link, the comparisons would fail.
  outside = realpathSync(mkdtempSync(join(tmpdir(), 'vantrel-outside-')));
});
afterAll(() => rmSync(outside, { recursive: true }));

/**
 * Without `granted` the app counts as one whose user hasn't been asked yet.
 */
const app = (permissions: object, granted?: object | null): Job => {
  const { id } = createJob({
    title: 'App',
    agent: 'agent-001',
    appMeta: { permissions, granted } as AppMeta,
  });
  return getJob(id)!;
};
/** What comes of it, or the code of the refusal. */
const outcome = (work: () => unknown): unknown => {
  try {
    return work();
  } catch (error) {
    // An error without a code gives undefined, so an unexpected crash doesn't pass for a refusal.
    return (error as { code?: string }).code;
  }
};

test('an app that nobody was asked about works in its own folder, with its own agents', () => {
  const asks = {
    network: true,
    browser: true,
    media: true,
    saveAs: true,
    fs: [{ path: outside, access: 'read' }],
  };
  const job = app({ ...asks, agents: '*' });
  // A workflow attached to the app makes its agents the app's own: agent-002 from the job,
  // agent-003 from the added step. The app's job itself brings agent-001.
  const copy = cloneJobAsCopy({ title: 'Copy', agent: 'agent-002' }, [{ title: 'One' }]);
  attach(job.id, copy, 'main');
  createStep({ jobId: copy, title: 'Two', agent: 'crewai:agent-003' });
  // The agents are undefined here, which toEqual treats like a missing key. Switches are off until
  // they are granted, while declared web and local permissions start as 'allow'; the outside
  // folder isn't open yet.
  expect(effectiveGrants(job)).toEqual({
    media: 'allow',
    saveAs: 'allow',
    fs: [{ path: 'workspace', access: 'read-write' }],
    network: false,
    knowledge: false,
    browser: false,
    runtimeExternal: [],
  });
  // The asked '*' gives nothing before the user agrees, so agent-004 is refused. The prefix of the
  // first name is gone in the answer.
  const agents = ['crewai:agent-001', 'agent-002', 'agent-003', 'agent-004'];
  expect(agents.map(id => outcome(() => checkAgent(job, id)))).toEqual([
    'agent-001',
    'agent-002',
    'agent-003',
    'PERMISSION_DENIED',
  ]);
});

test('files are opened inside of what is allowed, by whatever way they are named', () => {
  // More is granted than declared: `outside` is cut down to reading, and /undeclared drops out
  // altogether.
  const scopes = [
    { path: 'workspace', access: 'read-write' },
    { path: outside, access: 'read-write' },
    { path: DATA_DIR, access: 'read' },
    { path: '/undeclared', access: 'read' },
  ];
  const job = app(
    {
      fs: [
        { path: outside, access: 'read' },
        { path: DATA_DIR, access: 'read' },
      ],
    },
    { fs: scopes },
  );
  const own = workspaceDir(job.id);
  mkdirSync(own, { recursive: true });
  // The target doesn't exist, so this also holds followLinks to following a link that leads to
  // nothing.
  symlinkSync('/etc/nothing-there', join(own, 'leak'));
  const check = (path: unknown, needWrite = false) => outcome(() => checkFs(job, path, needWrite));
  const folder = realpathSync(own);
  // The folder itself, a file that is still to be made, and an absolute path into the own folder.
  expect([check('.'), check('new/file.txt', true), check(join(own, 'a'))]).toEqual([
    folder,
    join(folder, 'new/file.txt'),
    join(folder, 'a'),
  ]);
  expect(check(join(outside, 'a/b'))).toBe(join(outside, 'a/b'));
  // Each is refused for another reason or by another name, such as the sibling whose name merely
  // begins like `outside`: isWithin compares up to a separator. Programs are closed to writing
  // also in other letter case and through a link.
  const refused: [unknown, boolean?][] = [
    ['../x'],
    ['leak', true],
    [join(outside, 'a'), true],
    [`${outside}base/x`],
    ['/undeclared/a'],
    // The folder is open, but not the keys in it.
    [join(DATA_DIR, 'config', 'models.json')],
    [join(DATA_DIR, 'db', 'morlith.db')],
    ['runtime/start.sh', true],
    ['Runtime/start.sh', true],
    ['link/start.sh', true],
  ];
  symlinkSync('runtime', join(own, 'link'));
  // Programs may be read, and a folder whose name only begins with "runtime" may be written.
  expect([check('runtime/start.sh'), check('runtime-data/a', true)]).toEqual([
    join(folder, 'runtime/start.sh'),
    join(folder, 'runtime-data/a'),
  ]);
  // The path stands in both pairs so that a failure shows which one it was.
  for (const [path, needWrite] of refused)
    expect([path, check(path, needWrite)]).toEqual([path, 'PERMISSION_DENIED']);
  // A blank path is a wrong argument, and is found before any scope is looked at.
  expect(check(' ')).toBe('INVALID_ARGUMENT');
});

test('a folder that holds the home lets no page write what starts by itself', () => {
  // Asks for and grants just the one folder, so the answer depends on that folder and the path
  // alone. Any outcome but PERMISSION_DENIED counts as true.
  const writes = (folder: string, path: string) => {
    const fs: FsScope[] = [{ path: folder, access: 'read-write' }];
    return outcome(() => checkFs(app({ fs }, { fs }), path, true)) !== 'PERMISSION_DENIED';
  };
  // The home is open, but it isn't itself a place of things that start by themselves, so findPlace
  // refuses the first three as unmeant and lets the plain note through.
  expect(
    ['~/.profile', '~/Notes/.git/hooks/pre-commit', '~/bin/ls', '~/Notes/a.txt'].map(path =>
      writes('~', path),
    ),
  ).toEqual([false, false, false, true]);
  // A hidden folder opened by its own name can be written to.
  expect(writes('~/.notes', '~/.notes/a.txt')).toBe(true);
});

test('nor what agents, tool servers and other apps go by, wherever that is', () => {
  const [tools, project] = [join(outside, 'tools'), join(outside, 'project')];
  mkdirSync(tools);
  writeFileSync(join(tools, 'pyproject.toml'), '');
  // The servers name their code in different ways: by an option, a working folder, the command
  // itself or a line for the shell. The wiki folder and the notes are mere arguments for data, and
  // must stay open.
  saveRuntime({
    mcpServers: [
      {
        id: 'm1',
        name: 'Uv',
        transport: 'stdio',
        command: 'uv',
        args: [`--directory=${tools}`, 'run', 'serve.py'],
      },
      {
        id: 'm3',
        name: 'Npm',
        transport: 'stdio',
        command: 'npm',
        args: ['start'],
        cwd: join(outside, 'npm'),
      },
      { id: 'm2', name: 'Built', transport: 'stdio', command: join(outside, 'built') },
      {
        id: 'm4',
        name: 'Line',
        transport: 'stdio',
        command: 'bash',
        args: ['-c', `cd "${join(outside, 'a line')}" && node serve.js ${join(outside, 'notes')}`],
      },
      {
        id: 'm5',
        name: 'Wiki',
        transport: 'stdio',
        command: 'npx',
        args: ['-y', 'wiki-server', '--dir', join(outside, 'wiki')],
      },
    ],
  });
  // Commands given by bare name, such as npx, are looked up here, so bin/npx below counts as part
  // of a server.
  vi.stubEnv('PATH', join(outside, 'bin'));
  const external = [{ id: 'board', kind: 'project', path: project }];
  const packages = { 'darwin-arm64': { external: 'board', entry: 'a.js' } };
  const processes = [{ id: 'web', kind: 'service', profile: 'node', packages }];
  // A published app whose service comes from the project folder, which makes that folder one that
  // another app goes by.
  createJob({ title: 'Board', appMeta: { published: true, runtime: { processes, external } } as never });
  const writes = (folder: string, path: string) => {
    const fs: FsScope[] = [{ path: folder, access: 'read-write' }];
    return outcome(() => checkFs(app({ fs }, { fs }), path, true)) !== 'PERMISSION_DENIED';
  };
  const powerful = [
    join(tools, 'serve.py'),
    join(tools, '../tools/./json.py'),
    join(tools, 'shop/orders.py'),
    join(tools, 'pyproject.toml'),
    join(tools, '.venv/bin/python'),
    join(outside, 'a line/serve.js'),
    join(outside, 'built'),
    join(outside, 'node_modules/zod/index.js'),
    join(outside, 'npm/package.json'),
    join(outside, 'bin/npx'),
    join(project, 'views/a.html'),
    join(DATA_DIR, 'mcp/servers/Notes/tool.js'),
    join(DATA_DIR, 'skills/tea.md'),
    join(DATA_DIR, 'app-data/other/ui/index.html'),
    '/etc/profile.d/a.sh',
  ];
  // Everything lies within '/', but '/' is none of the powerful places, so each of these is
  // refused. The filter leaves those that got through, and a failure names them.
  expect(powerful.filter(path => writes('/', path))).toEqual([]);
  // Neighbours of the powerful places, which must not be closed along with them.
  const others = [
    join(tools, 'notes.txt'),
    join(outside, 'site/node_modules/a.js'),
    join(outside, 'notes/a.js'),
    join(outside, 'wiki/a.js'),
    join(outside, 'wiki/.index.json'),
  ];
  expect(others.filter(path => !writes(outside, path))).toEqual([]);
  // Whoever opens the tools folder itself has meant it: the folder leads to the server as the file
  // does, and isUnmeant then lets it pass.
  expect(writes(tools, join(tools, 'shop/orders.py'))).toBe(true);
  const wide = { fs: [{ path: '/', access: 'read-write' }] };
  const own = app(wide, wide);
  // The data of apps is closed even when '/' is open, but findPlace exempts the app's own folder.
  expect(() => checkFs(own, join(DATA_DIR, 'app-data', own.id, 'a.txt'), true)).not.toThrow();
  expect(writes(join(DATA_DIR, 'shared'), join(DATA_DIR, 'shared/a.txt'))).toBe(true);
});

test('a change of the app allows what is new, and nothing that the user has left out', () => {
  const before = {
    agents: ['a', 'b'],
    network: true,
    runtimeExternal: ['api'],
    fs: [{ path: '/old', access: 'read' }],
  };
  // New are agent c, media, the resource notes and the folder /new.
  const declared = {
    ...before,
    agents: ['a', 'b', 'c'],
    media: true,
    runtimeExternal: ['api', 'notes'],
    fs: [...before.fs, { path: '/new', access: 'read-write' }],
  };
  // The user has left out agent b, the resource api and the folder /old. Agent gone and knowledge
  // are no longer asked for, and must go.
  const stored = {
    agents: ['a', 'gone'],
    network: false,
    knowledge: true,
    fs: [{ path: 'workspace', access: 'read' }],
  };
  const kept = {
    network: false,
    media: 'allow',
    agents: ['a', 'c'],
    fs: [
      { path: 'workspace', access: 'read' },
      { path: '/new', access: 'read-write' },
    ],
  };
  expect(reconcileGrants(declared, stored, before)).toEqual({ ...kept, runtimeExternal: ['notes'] });
  // Without grantExternal nothing is left of the resources, and the key is missing rather than an
  // empty list.
  expect(reconcileGrants(declared, stored, before, { grantExternal: false })).toEqual(kept);
  expect(reconcileGrants(declared, { ...stored, agents: null }, before).agents).toBeNull();
});

test('one answer of the user changes nothing else', () => {
  const asks = {
    network: true,
    browser: true,
    media: true,
    agents: '*',
    fs: [{ path: '/data', access: 'read' }],
  };
  const job = app(asks);
  // Shows what the app could do with these grants, without storing them.
  const after = (granted: unknown) =>
    effectiveGrants({ appMeta: { ...job.appMeta, granted: granted as AppGrants } });
  const now = effectiveGrants(job);
  const asking = updateWebPermission(job, 'media', 'ask');
  // Comparing with all of `now` shows that network stays off and /data closed, though the app asks
  // for both.
  expect(after(asking)).toEqual({ ...now, media: 'ask' });
  // Nor does the next change of the app bring back what was left out.
  expect(after(reconcileGrants(asks, asking, asks))).toEqual({ ...now, media: 'ask' });
  expect(after(mergeDeclaredGrants(job, { network: true, agents: ['a'] }))).toEqual({
    ...now,
    network: true,
    agents: ['a'],
  });
});

// What the app doesn't ask for is denied; a value of the wrong form is an invalid argument. A
// folder without `access` fails on its form before it is compared with the declaration. The key
// `constructor` is in none of the known lists, so what objects inherit can't let it through.
test.each<[object, string]>([
  [{ geolocation: true }, 'PERMISSION_DENIED'],
  [{ media: 'maybe' }, 'INVALID_ARGUMENT'],
  [{ network: 1 }, 'INVALID_ARGUMENT'],
  [{ agents: '*' }, 'PERMISSION_DENIED'],
  [{ agents: ['a', 'b'] }, 'PERMISSION_DENIED'],
  [{ fs: [{ path: '/data', access: 'read-write' }] }, 'PERMISSION_DENIED'],
  [{ fs: [{ path: '/data' }] }, 'INVALID_ARGUMENT'],
  [{ runtimeExternal: ['api'] }, 'PERMISSION_DENIED'],
  [{ constructor: true }, 'PERMISSION_DENIED'],
  [[], 'INVALID_ARGUMENT'],
])('refuses %j', (grant, code) => {
  const job = app({ media: true, network: true, agents: ['a'], fs: [{ path: '/data', access: 'read' }] });
  expect(outcome(() => mergeDeclaredGrants(job, grant))).toBe(code);
});

test('choices are merged without taking anything back unsaid', () => {
  const stored = { saveAs: 'allow', fs: [{ path: '/data', access: 'read-write' }] };
  // False and 'x' are no choices here, and reading doesn't lower a folder already open for
  // writing. Only media and the null for agents come through.
  const grant = {
    saveAs: false,
    media: true,
    upload: 'x',
    fs: [{ path: '/data', access: 'read' }],
    agents: null,
  };
  expect(mergeGrants(stored, grant)).toEqual({ ...stored, media: 'allow', agents: null });
});
