import { t } from '../../../i18n/index.ts';
import { updateJob } from '../../../models/job.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { AppInput } from '../../../shared/records/apps.ts';
import type { Job, LaunchContext } from '../../../shared/records/jobs.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { MASK } from '../../../shared/rules/mask.ts';
import { validateMapLaunch } from '../../map/index.ts';
import { type StartAnswer, startWorkflow } from '../../workflow/index.ts';
import { credentialKeys, hasValue } from '../authoring/credentials.ts';
import { publishedApp } from '../authoring/line.ts';
import { getAppInputs } from '../manifest/index.ts';
import { renewPrograms } from '../programs/index.ts';
import { refusal } from '../refusals.ts';
import { isRunning } from '../workflows/index.ts';
import { isEmpty, targetOf } from './target.ts';

interface RunWish extends Pick<LaunchContext, 'nodeId' | 'returnToAgentId'> {
  inputs?: unknown;
  /** The name of the workflow; without one the first runs. */
  workflow?: unknown;
}

/** Runs a workflow of the app with what its user has filled in; answers the id of the run. */
export async function runApp(app: Job, wish: RunWish): Promise<string | null> {
  if (isEmpty(app)) throw refusal('workflowNotConfigured', { status: 409 });
  const target = targetOf(app, wish.workflow);
  if (isRunning(target)) throw refusal('runInProgress');

  refuseMissing(getAppInputs(app), givenBy(wish), credentialKeys(app.appMeta));
  const check = validateMapLaunch(app.id, wish.nodeId ?? null);
  if (!check.success) throw new Refusal(400, check.error, { code: check.code });
  const started = await start(app, target, wish);
  if (!started.success) {
    throw new Refusal(400, started.error || t('api.apps.workflowStartFailed'), { code: started.code });
  }
  console.log(
    `[Apps] 运行: ${app.id}/${wish.workflow || 'default'}（${target.title}），runId=${started.executionId}`,
  );
  return started.executionId;
}

type Named = Pick<AppInput, 'key' | 'label'>;

const givenBy = ({ inputs }: RunWish): Record<string, unknown> => (isRecord(inputs) ? inputs : {});

/** What the page of an app fills in needn't be a field of the app: its agent reads that too. */
export function runForPage(app: Job, target: Job, wish: RunWish): Promise<StartAnswer> {
  const fields = getAppInputs(app);
  const others = Object.keys(givenBy(wish)).filter(key => !fields.some(field => field.key === key));
  return start(app, target, wish, [...fields, ...others.map(key => ({ key, label: key }))]);
}

/** The agent reads the values of the fields, also where no step of the workflow names them. */
function start(
  app: Job,
  target: Job,
  wish: RunWish,
  fields: Named[] = getAppInputs(app),
): Promise<StartAnswer> {
  const given = givenBy(wish);
  const keys = credentialKeys(app.appMeta);
  const inputs = Object.fromEntries(Object.entries(given).filter(([key]) => !keys.has(key)));
  keepTyped(app.id, given, keys);
  const { nodeId, returnToAgentId } = wish;
  const summary = summaryOf(fields, inputs, keys);
  return startWorkflow(target.id, summary, inputs, { nodeId, returnToAgentId });
}

const isBlank = (value: unknown): boolean => String(value ?? '').trim() === '';

function refuseMissing(fields: AppInput[], given: Record<string, unknown>, keys: Set<string>): void {
  const isMissing = (field: AppInput) => {
    const value = given[field.key];
    // What the programs alone may know is stored; the form shows that it is there.
    if (keys.has(field.key) && hasValue(field) && (value === undefined || value === MASK)) return false;
    return isBlank(value) || (keys.has(field.key) && value === MASK);
  };
  const missing = fields
    .filter(field => field.required && isMissing(field))
    .map(({ key, label }) => label || key);
  if (missing.length === 0) return;
  const params = { fields: missing.join(t('api.apps.listSep')) };
  throw refusal('missingRequired', { params, details: { fields: missing } });
}

/** One line for each value, as the agent and the list of runs read it. */
function summaryOf(fields: Named[], inputs: Record<string, unknown>, keys: Set<string>): string | null {
  const names = fields
    .filter(({ key }) => !keys.has(key))
    .map(({ key, label }) => [key, label || key] as const);
  const shown = fields.length > 0 ? names : Object.keys(inputs).map(key => [key, key] as const);
  const lines = shown
    .filter(([key]) => !isBlank(inputs[key]))
    .map(([key, label]) => `${label}：${textOf(inputs[key])}`);
  return lines.length > 0 ? lines.join('\n') : null;
}

const textOf = (value: unknown): string =>
  typeof value === 'object' ? JSON.stringify(value) : String(value);

/** Keys for the programs that were typed into the form: they stay with the app, and go to no agent. */
function keepTyped(appId: string, given: Record<string, unknown>, keys: Set<string>): void {
  const typed = [...keys].filter(key => !isBlank(given[key]) && given[key] !== MASK);
  if (typed.length === 0) return;
  const app = publishedApp(appId);
  const inputs = getAppInputs(app).map(field =>
    typed.includes(field.key) ? { ...field, default: String(given[field.key]) } : field,
  );
  updateJob(appId, { appMeta: { ...app.appMeta, inputs } });
  renewPrograms(publishedApp(appId));
}
