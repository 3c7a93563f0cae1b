/*
 * Drives the routes of apps on a running backend: publishing a job, running it, changing
 * permissions and workflows, and removing the app again. As used here, ask gives the status with
 * the body and read gives the body alone. The tests share one backend, so later ones compare with
 * counts taken before or look up their own ids. The first expects to see its app alone in the list
 * and has to run before those that leave apps behind.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { appCalls } from '../../../testing/apps.ts';
import { startBackend, type TestBackend } from '../../../testing/backend.ts';
import { addJob } from '../../../testing/jobs.ts';
import { addNodes, mapCalls } from '../../../testing/map.ts';

let backend: TestBackend;
beforeAll(async () => {
  // The messages expected below are Chinese and one of them names darwin-arm64, so both are set
  // here and not left to the machine that runs the tests.
  backend = await startBackend({ env: { VANTREL_LOCALE: 'zh-CN', VANTREL_APP_PLATFORM: 'darwin-arm64' } });
});
afterAll(() => backend[Symbol.asyncDispose]());

/**
 * Passes a function, as the backend doesn't exist until beforeAll has run.
 */
const { ask, read, folderOf } = appCalls(() => backend);

const PAGE = { ui: { type: 'composed' } };

test('a job becomes an app, is run from its form, and a job again', async () => {
  const job = await addJob(backend, [{ title: 'Write' }], { title: 'Daily Report' });
  expect(await ask('PUT /nobody/publish', {})).toEqual([404, { success: false, error: 'Job not found' }]);
  expect(await ask(`GET /${job.id}`)).toMatchObject([404, { success: false, error: '轻应用不存在或未发布' }]);
  const inputs = [{ key: 'topic', label: '主题', required: true }, { key: 'tone' }];
  // Opened before the job is published, so that the event of it can't be missed.
  const events = await backend.events();
  // The two keys differ by a space only and are refused as the same one.
  const twice = [{ key: 'topic' }, { key: ' topic' }];
  expect(await ask(`PUT /${job.id}/publish`, { inputs: twice })).toMatchObject([
    400,
    { code: 'APP_INPUT_KEY_SHARED' },
  ]);
  expect(await read(`PUT /${job.id}/publish`, { icon: '📰', inputs })).toEqual({
    success: true,
    published: true,
  });
  expect(await events.next('app_updated')).toEqual({ appId: job.id });
  const { apps } = await read('GET ');
  expect(apps).toMatchObject([
    {
      id: job.id,
      title: 'Daily Report',
      app: { icon: '📰', tagline: '' },
      verification: null,
      workflows: [{ alias: 'default', title: 'Daily Report', isDefault: true }],
    },
  ]);

  // A required field that holds only spaces counts as missing. The number 0 in the run further
  // down counts as filled in.
  expect(await ask(`POST /${job.id}/run`, { inputs: { topic: ' ' } })).toMatchObject([
    400,
    { error: '缺少必填项：主题' },
  ]);
  expect(await ask(`POST /${job.id}/run`, { workflow: 'other' })).toMatchObject([
    404,
    { error: '应用内不存在该工作流' },
  ]);
  // There is no model, so the run fails; the user reads why.
  const answer = await read(`POST /${job.id}/run`, { inputs: { topic: 0, tone: 'calm' } });
  const { runs } = await read(`GET /${job.id}/runs`);
  // The summary shows the label of an input, or its key where there is no label, as for "tone".
  expect(runs).toMatchObject([{ inputSummary: '主题：0\ntone：calm' }]);
  expect(answer).toEqual({ success: true, runId: runs[0].id });

  expect(await read(`PUT /${job.id}/publish`, { published: false })).toEqual({
    success: true,
    published: false,
  });
  expect(await read('GET ')).toEqual({ apps: [] });
});

test('a workflow outlives the app that it was published as, and starts nothing by itself', async () => {
  const job = await addJob(backend, [{ title: 'Pay' }], { title: 'Payroll' });
  const other = await addJob(backend, [{ title: 'Write' }], { title: 'Letters' });
  // Kept to compare with the steps after the app is deleted.
  const steps = await backend.json(`/api/jobs/${job.id}/steps`);
  const path = `/api/jobs/${job.id}`;
  const schedule = { type: 'recurring', scheduleTimes: ['07:00'] };
  const jobNow = async () => (await backend.json('/api/jobs')).jobs.find(({ id }: any) => id === job.id);
  // Makes the job recurring and publishes it under a title of its own. The job keeps its name: the
  // app is called Salaries, its workflow still Payroll.
  const publishAgain = async () => {
    await backend.json(path, { method: 'PATCH', body: schedule });
    await read(`PUT /${job.id}/publish`, { title: 'Salaries' });
  };
  await publishAgain();
  // The app gets a copy of Letters, which is a job with an id of its own.
  await read(`POST /${job.id}/workflows`, { jobId: other.id });
  const { workflows } = await read(`GET /${job.id}/workflows`);
  expect((await read(`GET /${job.id}`)).app).toMatchObject({ title: 'Salaries', workflow: 'Payroll' });
  const [nodeId] = await addNodes(backend, 'Pay');
  const call = mapCalls(backend);
  // The same id is mounted twice, once as an app and once as a workflow, to see what becomes of
  // either when the app goes.
  for (const itemType of ['app', 'workflow'])
    await call('POST /mounts', { nodeId, itemType, itemId: job.id });
  const events = await backend.events();
  expect(await read(`DELETE /${job.id}`)).toEqual({ success: true });
  const { mounts } = (await call('GET ')).businesses[0].pipelines[0].nodes[0];
  // Both mounts outlive the app. The one of the app keeps its title as an alias, while that of the
  // workflow needs none.
  expect(mounts.map(({ alias }: any) => alias)).toEqual(['Salaries', null]);
  // The app's own job is in the list as well, so the copy is the one with another id. It is
  // deleted along with the app.
  const copy = workflows.find(({ jobId }: any) => jobId !== job.id);
  expect(await events.next('job_deleted')).toEqual({ id: copy.jobId });
  expect(await events.next('app_deleted')).toEqual({ appId: job.id });
  // The job has its old title, is no app any more and is no longer recurring, so no schedule
  // starts it.
  expect(await jobNow()).toMatchObject({ title: 'Payroll', type: 'one-time', appMeta: null });
  expect(await backend.json(`/api/jobs/${job.id}/steps`)).toEqual(steps);
  expect(await ask(`GET /${job.id}`)).toMatchObject([404, {}]);

  // Withdrawing an app leaves a running schedule as it is. A paused one becomes one-time, or the
  // job would start again once the app and its pause are gone.
  for (const [paused, type] of [
    [false, 'recurring'],
    [true, 'one-time'],
  ]) {
    // Sets the job to recurring and publishes it anew, since the deletion or the round before has
    // undone that.
    await publishAgain();
    await read(`PUT /${job.id}/schedule`, { paused });
    await read(`PUT /${job.id}/publish`, { published: false });
    expect(await jobNow()).toMatchObject({ type, appMeta: null });
  }
});

test('an app is made whole or not at all', async () => {
  const source = await addJob(backend, [{ title: 'Write' }, { title: 'Check' }], {
    title: 'Daily Report (v2)',
  });
  const jobsBefore = (await backend.json('/api/jobs')).jobs.length;
  // Finds the entries directly below app-data; the dot in the pattern stands for the path
  // separator.
  const listFolders = () =>
    readdirSync(backend.dataDir, { recursive: true }).filter(name => /^app-data.[^/]+$/.test(String(name)));
  const foldersBefore = listFolders();
  // Payloads with the message that each has to bring. The one with the unknown component shows
  // that problems of the permissions and the layout are told together: three of them, joined in
  // one text.
  const refused: [object, string][] = [
    [{ title: ' ' }, '应用名称不能为空'],
    [{ title: 'A' }, '至少选择一个工作流'],
    [{ title: 'A', workflows: [{ jobId: 'nobody' }] }, '所选工作流不存在、已是应用或已是其他应用的工作流'],
    [
      { title: 'A', ...PAGE, uiSchema: { layout: { type: 'Clock' } }, permissions: { network: 1 } },
      'permissions.network: 必须是布尔值；layout: 未知宿主组件 "Clock"（可用：ChatPanel, WorkflowBoard, FileList, MarkdownView, MediaView, Form，自定义组件需 custom: 前缀）；layout: 组件 Clock 缺 id（模板引用与事件目标的句柄）',
    ],
    // The programs are only known to be wrong once they are written.
    [
      {
        title: 'A',
        ...PAGE,
        runtime: {
          processes: [
            { id: 'web', kind: 'service', profile: 'node', packages: { 'darwin-arm64': { entry: 'a.js' } } },
          ],
        },
      },
      'runtime.availability.darwin-arm64: manifest.runtime.processes.web.packages.darwin-arm64: 文件不存在 a.js',
    ],
  ];
  for (const [payload, error] of refused) {
    expect(await ask('POST ', payload)).toMatchObject([400, { success: false, error }]);
  }
  // Checked after the whole round: no refusal may leave a job or a folder behind, not even the
  // last one, which comes late.
  expect((await backend.json('/api/jobs')).jobs).toHaveLength(jobsBefore);
  expect(listFolders()).toEqual(foldersBefore);

  // The same source twice is allowed. The second names its alias, the first gets one from its
  // title.
  const workflows = [{ jobId: source.id }, { jobId: source.id, alias: 'again' }];
  const inlineWorkflow = { title: '周报', steps: [{ title: 'One', transitions: { pass: '1' } }] };
  const { id, authoringRevision } = await read('POST ', {
    title: ' News ',
    ...PAGE,
    workflows,
    inlineWorkflow,
  });
  const { app } = await read(`GET /${id}`);
  // The spaces around " News " are gone, and the page has been given a file as its entry.
  expect(app).toMatchObject({ title: 'News', ui: { type: 'composed', entry: 'ui/app.json' } });
  expect(app.contentRevision).toMatch(/^sha256:[0-9a-f]{64}$/);
  const listed = await read(`GET /${id}/workflows`);
  // "Daily Report (v2)" becomes daily-report-v2, while a title without Latin letters or digits
  // ends up as wf. The first workflow is the default, and transitions given as an object come back
  // as JSON text.
  expect(listed).toMatchObject({
    authoringRevision,
    workflows: [
      { alias: 'daily-report-v2', sourceJobId: source.id, isDefault: true, status: 'idle', steps: [{}, {}] },
      { alias: 'again', isDefault: false },
      { alias: 'wf', title: '周报', steps: [{ stepType: 'task', transitions: '{"pass":"1"}' }] },
    ],
  });
  // A copy needs no source: what the editor has read is enough.
  const workflowSnapshots = (await read(`GET /${id}/container`)).workflows;
  // The list of workflows is empty on purpose: the snapshots alone have to bring back the same
  // three.
  const copy = await read('POST ', { title: 'Copy', ...PAGE, workflows: [], workflowSnapshots });
  const copied = (await read(`GET /${copy.id}/container`)).workflows;
  expect(copied).toEqual(workflowSnapshots);
  // The workflow that came with the app is an ordinary job, too.
  expect((await backend.json('/api/jobs')).jobs).toHaveLength(jobsBefore + 1);
  // No layout was given, so this is the one the app starts with, read from the disk and not from
  // an answer.
  expect(JSON.parse(readFileSync(join(folderOf(id), 'ui', 'app.json'), 'utf8')).layout.children).toHaveLength(
    1,
  );
});

test('what the user has forbidden stays forbidden, whatever is changed', async () => {
  // What the app declares. It is sent again in full below, to show that a new declaration doesn't
  // undo the user's choices.
  const permissions = { network: true, media: true, upload: true, agents: ['agent-001'] };
  const { id } = await read('POST ', { title: 'Asking', ...PAGE, permissions });
  const granted = async () => (await read(`GET /${id}`)).app.granted;
  // A plain true reads back as "allow" for media, while network stays true.
  expect(await granted()).toMatchObject({ network: true, media: 'allow', agents: ['agent-001'] });
  await read(`PUT /${id}/permissions`, { grant: { network: false } });
  // Only what the app has declared can be granted, and browser is not among it.
  expect(await ask(`PUT /${id}/permissions`, { grant: { browser: true } })).toMatchObject([
    403,
    { success: false, error: '应用未声明该权限: browser' },
  ]);
  // Media is forbidden through another route than network, and both choices have to last.
  const { permissions: listed } = await read(`PUT /${id}/browser/permissions`, {
    permission: 'media',
    mode: 'deny',
  });
  expect(listed[0]).toEqual({ id: 'media', group: 'device', declared: true, mode: 'deny' });
  // Null takes the agents out of the grants altogether, so the field is expected to be absent at
  // the end and not empty.
  await read(`PUT /${id}/permissions`, { grant: { agents: null } });
  // The write below names the revision that it starts from, so that is read after the changes to
  // the grants.
  const { authoringRevision } = await read(`GET /${id}/container`);
  await read(`PUT /${id}/container`, {
    ...PAGE,
    permissions: { ...permissions, knowledge: true },
    expectedRevision: authoringRevision,
  });
  const after = await granted();
  // Network and media stay forbidden although they are declared again, upload stays allowed as
  // nobody touched it, and knowledge is granted as it is new.
  expect(after).toMatchObject({ network: false, media: 'deny', upload: 'allow', knowledge: true });
  expect(after).not.toHaveProperty('agents');
});

test('workflows are renewed from their source and taken away, but not while they run', async () => {
  const source = await addJob(backend, [{ title: 'One' }], { title: 'Source' });
  const { id } = await read('POST ', { title: 'Tools', workflows: [{ jobId: source.id }] });
  // The alias "source" comes from the title of the job. It is the only workflow so far, so it
  // can't be taken away.
  expect(await ask(`DELETE /${id}/workflows/source`)).toMatchObject([
    400,
    { error: '应用至少保留一个工作流' },
  ]);
  // Changes the source alone; the copy in the app has the second step only after the sync.
  await backend.json(`/api/jobs/${source.id}/steps`, { body: { title: 'Two', stepOrder: 1 } });
  const { authoringRevision } = await read(`POST /${id}/workflows/source/sync`);
  const { workflows } = await read(`GET /${id}/workflows`);
  expect(workflows).toMatchObject([{ steps: [{ title: 'One' }, { title: 'Two' }] }]);
  // The source is added once more, and as its alias is taken, the new one is source-2. The
  // revision from the sync is the one this change builds on.
  expect(
    await read(`POST /${id}/workflows`, { jobId: source.id, expectedRevision: authoringRevision }),
  ).toMatchObject({
    success: true,
    alias: 'source-2',
  });
  // An alias that this app doesn't have; its first workflow is called source.
  expect(await ask(`POST /${id}/workflows/default/sync`)).toMatchObject([
    404,
    { error: '应用内不存在该工作流' },
  ]);
  // Setting the status of the copied job is enough to count as a run, so no model is needed. It
  // blocks the whole app as well as this workflow.
  await backend.json(`/api/jobs/${workflows[0].jobId}`, { method: 'PATCH', body: { status: 'in-progress' } });
  for (const call of [
    `DELETE /${id}`,
    `DELETE /${id}/workflows/source`,
    `POST /${id}/workflows/source/sync`,
  ]) {
    expect(await ask(call)).toMatchObject([409, { error: '已有运行进行中，请等待完成或先取消' }]);
  }
  // This one isn't running and another remains, so neither rule from above stands in its way.
  expect(await ask(`DELETE /${id}/workflows/source-2`)).toMatchObject([200, { success: true }]);
  // Its copies stay with a job that is no longer an app, and nobody changes them there.
  await read(`PUT /${id}/publish`, { published: false });
  expect(await ask(`POST /${id}/workflows/source/sync`)).toMatchObject([
    404,
    { error: '轻应用不存在或未发布' },
  ]);
});
