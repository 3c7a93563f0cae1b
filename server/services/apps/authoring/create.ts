/*
 * Makes a new app, with its files on disk and its records in the database. What can be refused by
 * the payload alone is refused first; then changeApp runs the rest under the new id. Files are
 * prepared as a change that counts only once it is kept, and this happens at the end of the
 * transaction that writes the job and its workflows, so that neither stays without the other.
 * Planning and attaching workflows are separate because their names are needed for the checks, but
 * their records only in that transaction.
 */
import { randomUUID } from 'node:crypto';
import { created } from '../../../events/apps.ts';
import { runTransaction } from '../../../models/db.ts';
import { createJob, getJob } from '../../../models/job.ts';
import { createStep } from '../../../models/jobSteps.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { AppInput, AppMeta } from '../../../shared/records/apps.ts';
import { canNameFile } from '../../../shared/rules/files/fileName.ts';
import { workspaceDir } from '../../../storage/appWorkspace.ts';
import { startChange } from '../files/change.ts';
import { getAppInputs, readInputs } from '../manifest/index.ts';
import { refusedOf } from '../permissions/index.ts';
import { refusal } from '../refusals.ts';
import {
  attachWorkflow,
  cloneSnapshot,
  makeAlias,
  prepareWorkflowRefs,
  prepareWorkflowSnapshots,
  stepsForWrite,
  type WorkflowSource,
  type WrittenStep,
} from '../workflows/index.ts';
import { credentialKeys, keepCredentials } from './credentials.ts';
import { type AuthoringPayload, checkDeclaration, checkPackage, type Draft, readDraft } from './draft.ts';
import { prepareFiles } from './files.ts';
import { changeApp } from './line.ts';
import { savedMeta } from './meta.ts';
import { authoringRevision } from './view.ts';

export interface CreatedApp {
  id: string;
  workflows: WorkflowSource[];
  authoringRevision: string;
}

/**
 * Small letters only; `String(undefined)` doesn't match, so a missing id leads to a random one.
 */
const UUID = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/;

/**
 * Makes an app with its page, its programs and copies of its workflows. Whoever names its id as `newId` can ask again when
 * no answer came, and gets no second one. `check` hears how the workflows will be called.
 */
export async function createContainer(
  payload: AuthoringPayload,
  check: (aliases: string[]) => void = () => {},
): Promise<CreatedApp> {
  const title = typeof payload.title === 'string' ? payload.title.trim() : '';
  if (!title) throw refusal('titleRequired');
  // Has to come before the draft, which declares the workflows by these names.
  const plan = planWorkflows(payload, title);
  if (!payload.ui && plan.aliases.length === 0) throw refusal('workflowsRequired');
  // May throw: no folder or record of the app exists yet.
  check(plan.aliases);
  const id = UUID.test(String(payload.newId)) ? String(payload.newId) : randomUUID();
  const draft = readDraft(payload, { id: 'draft', title, aliases: plan.aliases });
  checkDeclaration(draft);
  const workflows = await changeApp(id, async () => {
    // Asked within changeApp and not before it, so that a repeated request finds the app that the
    // first one has made.
    if (getJob(id)) throw refusal('idTaken', { status: 409 });
    return make(id, { ...payload, title }, draft, plan);
  });
  // Told only when files and records are both complete.
  created(id);
  console.log(`[Apps] 创建容器: ${id}，挂载 ${workflows.length} 个工作流`);
  return { id, workflows, authoringRevision: await authoringRevision(getJob(id)!) };
}

async function make(
  id: string,
  payload: AuthoringPayload,
  draft: Draft,
  plan: WorkflowPlan,
): Promise<WorkflowSource[]> {
  const folder = workspaceDir(id);
  const change = await startChange(folder);
  // The name becomes part of a path, so one that can't name a file counts as no original.
  const original = canNameFile(payload.copyOf) ? payload.copyOf : null;
  const meta = newMeta(payload, draft, original);
  try {
    if (original) {
      await change.takeOver('ui-vendor', workspaceDir(original));
      // Programs are taken over only for a draft that declares some.
      if (draft.runtime) await change.takeOver('runtime', workspaceDir(original));
    }
    await change.makeFolder();
    await prepareFiles(change, folder, draft, payload);
    await change.install();
    // Comes after install, because it examines the files in the app's own folder. It still comes
    // before the transaction, so a refusal leaves no record.
    await checkPackage(draft, { folder, meta, allowMissingPage: true });
    const workflows = runTransaction(() => {
      const { title, description } = payload;
      createJob({ id, title: String(title), description: String(description ?? ''), appMeta: meta });
      const attached = plan.attach(id);
      // Last in the transaction: if a record can't be written, this line isn't reached and the
      // files aren't kept.
      change.keep();
      return attached;
    });
    await change.close();
    return workflows;
  } catch (error) {
    // A failed cleanup is only added to the message; the error that is thrown stays the first one.
    const leftOver = await change.close();
    if (leftOver && error instanceof Error) error.message += `；工作目录清理失败: ${leftOver.message}`;
    throw error;
  }
}

function newMeta(payload: AuthoringPayload, draft: Draft, original: string | null): AppMeta {
  const texts = { icon: '', tagline: '', themeColor: '', buttonText: '' };
  const shell: AppMeta = { published: true, container: true, ...texts, inputs: [] };
  const source = original ? getJob(original) : null;
  const before = source?.appMeta ?? {};
  // Of a copy, the user has refused the same.
  const refused = { refused: refusedOf(before), awaitsStart: before.awaitsStart };
  // The shell stands in the place of what is stored, so savedMeta applies the refusals of the
  // original to the new app.
  const meta = savedMeta({ ...shell, ...refused }, draft, payload);
  if (!source) return meta;
  const known: AppInput[] = getAppInputs(source);
  const keys = credentialKeys(meta);
  // A masked key in the payload is filled in from the original. With the same set as before and
  // after, no field counts as one that has stopped being a credential, which would lose its value.
  return { ...meta, inputs: keepCredentials(readInputs(payload.inputs), known, keys, keys) };
}

interface WorkflowPlan {
  aliases: string[];
  /** In the transaction that makes the app. */
  attach: (appId: string) => WorkflowSource[];
}

/** What the app is to work with: copies of jobs, workflows read from another app, and one that comes with it. */
function planWorkflows(payload: AuthoringPayload, title: string): WorkflowPlan {
  const { workflows, workflowSnapshots, inlineWorkflow, description } = payload;
  const refs = prepareWorkflowRefs(Array.isArray(workflows) ? workflows : []);
  const snapshots = prepareWorkflowSnapshots(workflowSnapshots, refs);
  // Refs come first, snapshots are named with regard to them, and the inline workflow has to avoid
  // both.
  const taken = [...refs, ...snapshots].map(({ alias }) => alias);
  const given = isRecord(inlineWorkflow) ? inlineWorkflow : null;
  // The workflow's own description goes before that of the app; an empty title falls back to the
  // app's.
  const inline: Record<string, unknown> | null = given && {
    description,
    ...given,
    title: given.title || title,
  };
  const steps = inline && stepsForWrite(inline.steps);
  const name = inline && makeAlias(String(inline.title), alias => taken.includes(alias));
  return {
    aliases: [...taken, ...(name ? [name] : [])],
    // Same order as `aliases`. The inline workflow becomes a job only here, so a refused app
    // leaves none behind.
    attach: appId => [
      ...refs.map(({ source, alias }) => attachWorkflow(appId, source.id, alias)),
      ...snapshots.map(snapshot => cloneSnapshot(appId, snapshot)),
      ...(inline && steps ? [attachWorkflow(appId, makeWorkflow(inline, steps), name)] : []),
    ],
  };
}

/** An ordinary job, of which the app gets a copy. */
function makeWorkflow(workflow: Record<string, unknown>, steps: WrittenStep[]): string {
  const { id } = createJob({
    title: String(workflow.title),
    description: String(workflow.description ?? ''),
    agent: workflow.agent ? String(workflow.agent) : null,
  });
  // Steps are written in the order in which stepsForWrite returned them.
  for (const step of steps) createStep({ jobId: id, ...step });
  return id;
}
