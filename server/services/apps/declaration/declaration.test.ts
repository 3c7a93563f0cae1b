/*
 * Tests app declarations in two stages. faultsOf passes a raw declaration to validateRuntime,
 * which needs no files; check normalizes one and has validateFiles compare it with a temporary
 * folder that the test has filled through `write`. Both gather faults as text in a list, so the
 * expectations show the exact place and message. Each test gets a folder of its own.
 */
import { createHash } from 'node:crypto';
import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { setLocale } from '../../../i18n/index.ts';
import { reportTo } from '../faults.ts';
import { normalizeRuntime } from '../manifest/index.ts';
import { type FileCheckOptions, validateFiles, validateRuntime } from './index.ts';

/**
 * A fixed platform keeps the results the same on whatever machine the tests run.
 */
const MAC = { platform: 'darwin', arch: 'arm64' };

let folder: string;
// The expected messages below are Chinese, so the language has to be set before a fault is put
// into words.
beforeEach(() => {
  setLocale('zh-CN');
  folder = mkdtempSync(join(tmpdir(), 'vantrel-app-'));
});
// Removing recursively deletes the symbolic link that one test makes, not the root directory it
// points to.
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * `files` is merged into the package for darwin-arm64, while `fields` replaces whole members: a
 * `packages` given there takes the place of that package altogether, as in the case of another
 * system.
 */
const service = (fields: object = {}, files: object = {}) => ({
  id: 'web',
  kind: 'service',
  profile: 'node',
  packages: { 'darwin-arm64': { entry: 'server.js', ...files } },
  ...fields,
});

/** The faults of a declaration that holds this program. */
function faultsOf(process: unknown, others: object = {}): string[] {
  // The primary is fixed to 'web', so a process with another id, or none, also brings the fault
  // about the primary service.
  const errors: string[] = [];
  validateRuntime({ primary: 'web', processes: [process], ...others }, reportTo(errors));
  return errors;
}

/**
 * Declarations are addressed by index here, whereas the file checks further down name the process
 * by its id.
 */
const AT = 'manifest.runtime.processes[0]';
const PACKAGE = `${AT}.packages.darwin-arm64`;

// Each row holds a name, a process and its complete faults in the order they are reported. The
// longest id has 31 characters and is accepted, so only the primary, which still says 'web', is at
// fault. A timeout of 999 lies just under the lower bound of 1000.
test.each<[string, unknown, string[]]>([
  ['a plain service', service(), []],
  ['no object', null, [`${AT}: 必须是对象`, 'manifest.runtime.primary: 必须指向存在的 primary service']],
  [
    'the longest id',
    service({ id: `w${'a'.repeat(30)}` }),
    ['manifest.runtime.primary: 必须指向存在的 primary service'],
  ],
  [
    'a service that is started again',
    service({ restart: 'bounded' }),
    [`${AT}.restart: 只有驻留 worker 可以使用 bounded`],
  ],
  [
    'readiness without a port',
    service({ port: false, readiness: { type: 'http', path: '//other', timeoutMs: 999 } }),
    [
      `${AT}.readiness.path: 必须是本地 / 路径`,
      `${AT}.readiness: HTTP 就绪必须声明命名端口`,
      `${AT}.readiness.timeoutMs: 必须是 1000–120000ms`,
    ],
  ],
  [
    'rights that only Node knows',
    service({ profile: 'generic', capabilities: ['addons'] }, { executable: 'run' }),
    [`${AT}.capabilities: addons/child-process 只用于 node`],
  ],
  [
    'another system',
    service({ packages: { 'linux-x64': { entry: 'a.js' } } }),
    [`${AT}.packages.linux-x64: 不支持的平台`],
  ],
  [
    'variables of the workbench',
    service({}, { env: { PORT: '1', VNXAPP_ID: 'x', MODE: 'y' } }),
    [
      `${PACKAGE}.env.PORT: 宿主管理的环境变量不可覆盖`,
      `${PACKAGE}.env.VNXAPP_ID: 宿主管理的环境变量不可覆盖`,
    ],
  ],
  [
    'paths that lead elsewhere',
    service({}, { root: 'runtime/../..', entry: '../server.js', cwd: '/tmp' }),
    [
      `${PACKAGE}.root: 必须是 runtime/ 内路径`,
      `${PACKAGE}.cwd: 必须是包内相对目录`,
      `${PACKAGE}.entry: Node 需要包内 JS 入口`,
    ],
  ],
])('a declaration with %s', (_name, process, faults) => {
  expect(faultsOf(process)).toEqual(faults);
});

test('outside resources are declared without secrets', () => {
  // The first entry puts a literal value where the key of an input belongs, the second repeats an
  // id and has a relative path, and the third has an id with a capital letter.
  const external = [
    { id: 'mail', kind: 'api', url: '{{input.address}}', credentialInput: 'sk-123' },
    { id: 'mail', kind: 'project', path: 'relative' },
    { id: 'Notes' },
  ];
  const at = 'manifest.runtime.external';
  // The url template of the first entry and the package's own reference to 'mail' bring no fault.
  // The third entry is reported for its id alone, although it lacks a kind too.
  expect(faultsOf(service({}, { external: 'mail' }), { external })).toEqual([
    `${at}[0].credentialInput: 凭据引用必须是应用输入 key，不得直接写秘密`,
    `${at}[1]: 重复 id "mail"`,
    `${at}[1].path: 必须是绝对路径或绑定模板`,
    `${at}[2]: 缺合法 id`,
  ]);
});

/**
 * Makes the parent folders first, so a test can name deep paths directly. Files that exist are
 * overwritten but keep their mode.
 */
function write(files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
}

/**
 * Normalizes first, since validateFiles takes a normalized runtime. The answer joins the gathered
 * errors with what validateFiles returns, such as the availability by platform.
 */
function check(process: unknown, options: FileCheckOptions = MAC, others: object = {}) {
  const errors: string[] = [];
  const runtime = normalizeRuntime({ processes: [process], ...others })!;
  return { errors, ...validateFiles(runtime, folder, reportTo(errors), options) };
}

test('programs bring all that they need, and nothing of their author', () => {
  // Faulty files stand beside similar ones that must pass: `.env.local` is reported but
  // `environment.js` isn't, and `lost` is missing while `qs` is found nested under express. The
  // key file and the local address inside node_modules, and the home path in the Python library,
  // bring no fault either.
  write({
    'runtime/server.js': "fetch('http://localhost:3000/home/ann')",
    'runtime/.env.local': 'KEY=1',
    'runtime/environment.js': '',
    'runtime/package.json': '{"dependencies":{"express":"5","lost":"1"}}',
    'runtime/node_modules/express/package.json': '{"dependencies":{"qs":"6"}}',
    'runtime/node_modules/express/node_modules/qs/package.json': '{}',
    // What others wrote names such places in its comments.
    'runtime/node_modules/express/index.js': '// http://localhost:3000',
    'runtime/node_modules/express/test.pem': '',
    'runtime/python/lib/os.py': '# /home/user',
    'runtime/python/lib/encodings/utf_8.py': '',
  });
  symlinkSync('/', join(folder, 'runtime', 'root'));
  const at = 'manifest.runtime.processes.web.packages.darwin-arm64';
  // Sorted because the order in which a folder is walked isn't part of what is tested.
  expect(check(service()).errors.sort()).toEqual([
    `${at}: 有生产依赖时必须携带 package-lock.json`,
    `${at}: 生产依赖未随包: lost`,
    'runtime/.env.local: 密钥和本地环境文件不得随运行程序打包',
    'runtime/root: 运行目录不得包含符号链接',
    'runtime/server.js: 包含固定本机端口或开发机绝对路径；请使用环境注入或外部依赖声明',
  ]);
});

test('a native program is known by its digest, also after it was written anew', () => {
  const sha256 = createHash('sha256').update('one').digest('hex');
  // `entry: undefined` overrides the 'server.js' that `service` fills in, as a native program is
  // named by `executable`.
  const program = (mode: string) =>
    service(
      { profile: 'rust' },
      { entry: undefined, executable: 'bin/app', artifacts: [{ path: 'bin/app', sha256, mode }] },
    );
  const at = 'manifest.runtime.processes.web.packages.darwin-arm64';
  // Written without an execute bit, so at first both the file and its declared mode '644' lack it.
  write({ 'runtime/bin/app': 'one' });
  const options = { ...MAC, importMode: true };
  expect(check(program('644'), options)).toMatchObject({
    errors: [`${at}.artifacts: bin/app mode 必须包含执行位`],
    availability: { 'darwin-arm64': { status: 'incomplete', issues: [{ code: 'PACKAGE_NOT_EXECUTABLE' }] } },
  });
  // Now the file and the declaration both allow execution; the leading zero in '0755' is accepted.
  chmodSync(join(folder, 'runtime/bin/app'), 0o755);
  expect(check(program('0755'), options)).toMatchObject({
    errors: [],
    availability: { 'darwin-arm64': { status: 'available' } },
  });
  // Overwriting keeps the mode set above, so the changed content, and with it the digest, is the
  // only fault left.
  write({ 'runtime/bin/app': 'two' });
  expect(check(program('0755'), options).errors).toEqual([`${at}.artifacts: bin/app SHA-256 不符`]);
});

test('an app tells where it can run, and is refused only for what is missing here', () => {
  write({ 'runtime/server.js': '' });
  // The only package is for darwin-arm64. Linux is therefore unavailable and an error, as it is
  // the current platform, while the Mac package still counts as available.
  const elsewhere = check(service(), { platform: 'linux', arch: 'x64' });
  expect(elsewhere).toMatchObject({
    errors: ['runtime.availability.linux-x64: web: 不支持当前平台 linux-x64'],
    availability: { 'darwin-arm64': { status: 'available' }, 'linux-x64': { status: 'unavailable' } },
  });

  // The folder is the user's to name and to allow.
  const external = [{ id: 'notes', kind: 'project', path: '{{external.notes}}', required: true }];
  // Bound to the temporary folder, which exists, and asked for under permissions, but not yet
  // granted.
  const appMeta = { runtimeBindings: { notes: folder }, permissions: { runtimeExternal: ['notes'] } };
  // Gives the number of errors and the code of the first issue, as an issue may be recorded
  // without becoming an error.
  const issueOf = (options: FileCheckOptions) => {
    const { errors, availability } = check(service(), { ...MAC, ...options }, { external });
    return [errors.length, availability['darwin-arm64']?.issues[0]?.code];
  };
  // Without a job nothing says where the folder is. The option keeps this as an issue but lets the
  // declaration pass with 0 errors.
  expect(issueOf({ allowExternalUnavailable: true })).toEqual([0, 'EXTERNAL_PROJECT_UNAVAILABLE']);
  // The binding settles the place, so the missing grant is what remains, and it counts as an
  // error. Adding the grant below leaves neither error nor issue.
  expect(issueOf({ job: { appMeta } })).toEqual([1, 'EXTERNAL_PROJECT_GRANT_REQUIRED']);
  expect(issueOf({ job: { appMeta: { ...appMeta, granted: { runtimeExternal: ['notes'] } } } })).toEqual([
    0,
    undefined,
  ]);
});
