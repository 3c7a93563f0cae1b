import { isRecord } from '../../../shared/isRecord.ts';
import type { AppInput, AppMeta } from '../../../shared/records/apps.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { MASK } from '../../../shared/rules/mask.ts';
import { getAppInputs, normalizeRuntime } from '../manifest/index.ts';

/** The fields of an app whose values are for its programs alone. */
export function credentialKeys(meta: AppMeta | null | undefined): Set<string> {
  const external = normalizeRuntime(meta?.runtime)?.external ?? [];
  const keys = external.map(
    resource => isRecord(resource) && resource.kind === 'api' && resource.credentialInput,
  );
  return new Set(keys.filter(key => typeof key === 'string'));
}

/** The form of an app without such values. */
export const shownInputs = (job: Job): AppInput[] =>
  maskInputs(getAppInputs(job), credentialKeys(job.appMeta));

/** The same for the record of a job, which holds all that is stored of the app. */
export function hideCredentials(job: Job): Job {
  const keys = credentialKeys(job.appMeta);
  if (keys.size === 0 || !job.appMeta?.inputs) return job;
  const appMeta = { ...job.appMeta, inputs: maskInputs(job.appMeta.inputs, keys) };
  return { ...job, appMeta, app_meta: JSON.stringify(appMeta) };
}

/** What is to be stored of a record that somebody has read in this way and sends back. */
export function restoreCredentials(meta: AppMeta, stored: AppMeta | null): AppMeta {
  if (!Array.isArray(meta.inputs)) return meta;
  const inputs = keepCredentials(
    meta.inputs,
    stored?.inputs ?? [],
    credentialKeys(stored),
    credentialKeys(meta),
  );
  return { ...meta, inputs };
}

/** The keys themselves, for who has to keep them out of something. */
export function storedKeys(job: Job): string[] {
  const keys = credentialKeys(job.appMeta);
  return getAppInputs(job)
    .filter(input => keys.has(input.key) && hasValue(input))
    .map(({ default: value }) => String(value));
}

/** What the programs of an app are told of its fields: with another value they have to start anew. */
export function valuesForPrograms(meta: AppMeta): string {
  const keys = credentialKeys(meta);
  const declared = JSON.stringify(meta.runtime ?? null);
  const isTold = ({ key }: AppInput) => keys.has(key) || declared.includes(`{{input.${key}}}`);
  const told = (meta.inputs ?? []).filter(isTold).map(({ key, default: value }) => [key, value ?? '']);
  return JSON.stringify(told);
}

const maskInputs = (inputs: AppInput[], keys: Set<string>): AppInput[] =>
  inputs.map(input => (keys.has(input.key) && hasValue(input) ? { ...input, default: MASK } : input));

/**
 * The fields of a form that comes back: what is masked, or has no value at all, keeps the stored one. A field that stops being for the programs
 * alone loses it, or everybody could read it then.
 */
export function keepCredentials(
  inputs: AppInput[],
  stored: AppInput[],
  before: Set<string>,
  now: Set<string>,
): AppInput[] {
  return inputs.map(input => {
    const { default: value, ...field } = input;
    const kept = stored.find(({ key }) => key === input.key);
    if (before.has(input.key) && !now.has(input.key)) {
      return value === MASK || value === kept?.default ? field : input;
    }
    const isLeft = value === MASK || (value === undefined && before.has(input.key));
    if (!now.has(input.key) || !isLeft) return input;
    return kept && hasValue(kept) ? { ...field, default: kept.default } : field;
  });
}

export const hasValue = ({ default: value }: AppInput): boolean =>
  value !== undefined && value !== null && String(value).trim() !== '';
