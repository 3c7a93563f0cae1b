/*
 * Checks the launch plans that createLaunchPlan makes from small invented apps. The tests share
 * one temporary folder with a runtime package, a project outside that package and a data folder,
 * and plan() fills in whatever a case doesn't set. Most cases only look at the finished plan or at
 * its refusal; one really starts Node with it, to see which files a script can reach.
 */
import { spawnSync } from 'node:child_process';
import { chmodSync, mkdirSync, mkdtempSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { unixTest } from '../../../../../testing/unixTest.ts';
import { setLocale } from '../../../../i18n/index.ts';
import type { AppMeta } from '../../../../shared/records/apps.ts';
import { createLaunchPlan } from './index.ts';

setLocale('zh-CN');
/**
 * The temporary folder may itself lie behind a link, as on macOS, while the expectations below
 * compare whole paths.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'launch-')));
const project = join(folder, 'a much longer folder of the user');
const data = join(folder, 'data');
for (const path of [project, data, join(folder, 'runtime/sub')]) mkdirSync(path, { recursive: true });
for (const file of [
  'runtime/main.js',
  'runtime/main.py',
  'runtime/bin',
  `${project.slice(folder.length + 1)}/main.js`,
]) {
  // Empty files will do, since most plans are never run; those that stand for programs have to be
  // executable.
  writeFileSync(join(folder, file), '');
  chmodSync(join(folder, file), 0o755);
}

const external = [
  { id: 'own-board', kind: 'project', path: '{{external.own-board}}', access: 'read-write' },
  { id: 'mail', kind: 'api', url: '{{input.URL}}', credentialInput: 'KEY' },
];
/**
 * The values hold $& and $1 on purpose: a replacement by string would read them as patterns, but
 * they must arrive as they are. WHERE contains a placeholder of its own, which is expanded too.
 */
const META = {
  inputs: [
    { key: 'KEY', default: '$& secret' },
    { key: 'URL', default: 'https://example.org' },
    { key: 'WHERE', default: '{{DATA_DIR}}/$1' },
  ],
  permissions: { runtimeExternal: ['own-board', 'mail'], network: true },
  granted: { runtimeExternal: ['own-board', 'mail'] },
  runtimeBindings: { 'own-board': project },
};

function plan(
  declared: object,
  profile = 'node',
  meta: object = {},
  more: object = {},
  uses: object[] = external,
  sharedDataDir = data,
) {
  const component = { id: 'web', kind: 'service', profile, packages: { here: declared }, ...more } as any;
  // Merged at the top level only: a case that passes an empty granted takes away every grant,
  // while the permissions asked for stay.
  const job = { appMeta: { ...META, ...meta } as unknown as AppMeta };
  const context = {
    pkgDir: folder,
    sharedDataDir,
    componentDataDir: join(sharedDataDir, 'components/web'),
    namedPorts: new Map(),
    resources: new Map([['big-file', '/there']]),
  };
  const runtime = { primary: 'web', processes: [component], external: uses } as any;
  return createLaunchPlan({ job, runtime, component, platform: 'here', context });
}

test('a program gets what it may have, and its keys by variables alone', () => {
  const args = ['{{input.KEY}}|{{input.URL}}|{{input.WHERE}}|{{resource.big-file}}|{{input.NONE}}'];
  const declared = {
    entry: 'main.js',
    external: 'own-board',
    args,
    env: { HOME: '/other', VNXAPP_RUN_ID: 'x' },
  };
  const { executable, args: given, env, cwd } = plan(declared);
  expect(executable).toBe(process.execPath);
  // The script runs from the project, so the flags name that and the data folder, but not the
  // runtime package.
  expect(given.filter(arg => arg.startsWith('--allow-fs'))).toEqual([
    `--allow-fs-read=${project}`,
    `--allow-fs-read=${data}`,
    `--allow-fs-write=${project}`,
    `--allow-fs-write=${data}`,
  ]);
  // KEY, URL and the unknown NONE leave nothing between the bars; WHERE becomes the data folder
  // followed by a literal /$1.
  expect(given.slice(-2)).toEqual([join(project, 'main.js'), `||${data}/$1|/there|`]);
  expect(cwd).toBe(project);
  // The app may choose its HOME, but its VNXAPP_RUN_ID gives way to that of the run, which is
  // empty as the context has no runId.
  expect(env).toMatchObject({
    HOME: '/other',
    VNXAPP_RUN_ID: '',
    VNXAPP_EXTERNAL_OWN_BOARD: project,
    VNXAPP_EXTERNAL_MAIL: 'https://example.org',
    VNXAPP_EXTERNAL_MAIL_CREDENTIAL: '$& secret',
    VNXAPP_RESOURCE_BIG_FILE: '/there',
  });
  const without = plan({ entry: 'main.js' }, 'node', { granted: {} }).env;
  expect(Object.keys(without).filter(name => name.startsWith('VNXAPP_EXTERNAL'))).toEqual([]);
});

unixTest('a script has the folders that the user allows, whatever it runs from', () => {
  const inner = join(project, 'inner');
  const link = join(folder, 'link');
  mkdirSync(inner);
  writeFileSync(join(project, 'price.txt'), '42');
  symlinkSync(project, link);
  // Each attempt yields its result or the code of its error; a successful write returns undefined
  // and so counts as 'written'. Without a grant the variable is missing, so the script falls back
  // to the real path and is still put to the test.
  const script = `const fs = require('node:fs');
    const tell = work => { try { return work(); } catch (error) { return error.code; } };
    const board = process.env.VNXAPP_EXTERNAL_OWN_BOARD ?? ${JSON.stringify(project)};
    console.log(JSON.stringify([
      tell(() => fs.readFileSync(board + '/price.txt', 'utf8')),
      tell(() => fs.readdirSync(board).includes('price.txt')),
      tell(() => fs.writeFileSync(board + '/new.txt', '')) ?? 'written',
    ]))`;
  writeFileSync(join(folder, 'runtime/reader.js'), script);
  const run = (access: string, path: string, granted: object = META.granted) => {
    const given = [{ ...external[0], access }];
    // The data may lie in the project.
    const settings = { granted, runtimeBindings: { 'own-board': path } };
    // The data folder, which a script may write to, lies inside the project here: that must not
    // open the project around it.
    const { executable, args, env } = plan({ entry: 'reader.js' }, 'node', settings, {}, given, inner);
    const { stdout } = spawnSync(executable, args, { env, encoding: 'utf8' });
    return JSON.parse(stdout);
  };
  // Reading, listing and writing, in this order: read access stops the write alone, a link to the
  // project works like the project, and without a grant all three fail.
  expect(run('read', project)).toEqual(['42', true, 'ERR_ACCESS_DENIED']);
  expect(run('read-write', link)).toEqual(['42', true, 'written']);
  expect(run('read-write', project, {})).toEqual(Array(3).fill('ERR_ACCESS_DENIED'));
});

test('other kinds of programs run as they were built', () => {
  // The PYTHONPATH of the app loses to the root of the package, and cwd is taken relative to that
  // root.
  const root = join(folder, 'runtime');
  const python = plan(
    { entry: 'main.py', interpreter: 'bin', env: { PYTHONPATH: '/x' }, cwd: 'sub' },
    'python',
  );
  expect(python).toMatchObject({
    executable: join(root, 'bin'),
    args: [join(root, 'main.py')],
    cwd: join(root, 'sub'),
    env: { PYTHONPATH: root, PYTHONHOME: root },
  });
  // No flags of Node are put before the arguments here, and one with a space stays a single
  // argument.
  expect(plan({ executable: 'bin', args: ['a b'] }, 'rust')).toMatchObject({ args: ['a b'], cwd: root });
  // A program of the system doesn't come from a package, so its plan has no root.
  expect(plan({ executable: 'node', system: true }, 'generic').root).toBeUndefined();
});

// Each row gives the package, changes to the app, changes to the component, and the expected code
// and message. In the network row the app asks for the network, but its grants don't include it.
test.each([
  [{ entry: 'gone.js' }, {}, {}, 'PACKAGE_FILE_MISSING', 'web: 文件不存在 gone.js'],
  [
    { entry: 'main.js', root: 'runtime/gone' },
    {},
    {},
    'PACKAGE_FILE_MISSING',
    'web: 运行包不存在 runtime/gone',
  ],
  [{ entry: 'main.js', cwd: 'main.js' }, {}, {}, 'INVALID_CWD', 'web: cwd 不是目录 main.js'],
  [{ entry: 'main.js', cwd: '../x' }, {}, {}, 'INVALID_CWD', 'web: cwd 必须是包内相对路径'],
  [
    { entry: 'main.js' },
    {},
    { capabilities: ['network'] },
    'NETWORK_GRANT_REQUIRED',
    'web: 未授予外部网络权限',
  ],
  [
    { entry: 'main.js', external: 'own-board' },
    { granted: {} },
    {},
    'EXTERNAL_PROJECT_GRANT_REQUIRED',
    'web: 外部项目尚未授权',
  ],
])('%j can not be started', (declared, meta, more, code, message) => {
  expect(() => plan(declared, 'node', meta, more)).toThrow(expect.objectContaining({ code, message }));
});
