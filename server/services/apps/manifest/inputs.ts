import { getStepsForJob } from '../../../models/jobSteps.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { AppInput } from '../../../shared/records/apps.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { INPUT_TYPES } from '../../../shared/rules/appForms.ts';
import { getPlandeck } from '../../../storage/plandecks/index.ts';

/** What the app asks its user for: its own fields, else those of the cards that its job and steps carry out. */
export function getAppInputs(job: Job): AppInput[] {
  const stored = job.appMeta?.inputs;
  const own = Array.isArray(stored) ? stored.filter(input => typeof input?.key === 'string') : [];
  if (own.length > 0) return own;
  const cards = [job.plandeck_id, ...getStepsForJob(job.id).map(step => step.plandeck_id)];
  const fields = new Map<string, AppInput>();
  for (const id of new Set(cards)) {
    for (const field of (id && getPlandeck(id)?.appInputs) || []) {
      if (!fields.has(field.key)) fields.set(field.key, field);
    }
  }
  return [...fields.values()];
}

/** The fields as they are stored; what has no key is left out. */
export function readInputs(inputs: unknown): AppInput[] {
  return (Array.isArray(inputs) ? inputs : []).flatMap(input => {
    const key = isRecord(input) ? String(input.key ?? '').trim() : '';
    return key ? [readInput(key, input)] : [];
  });
}

/** A key that two fields have: what is typed into one would stand in both. */
export function sharedKey(inputs: unknown): string | undefined {
  const keys = readInputs(inputs).map(({ key }) => key);
  return keys.find((key, at) => keys.indexOf(key) < at);
}

function readInput(key: string, input: Record<string, unknown>): AppInput {
  const type = INPUT_TYPES.find(name => name === input.type) ?? 'text';
  const options = Array.isArray(input.options) ? input.options : [];
  return {
    key,
    label: String(input.label || input.key),
    type,
    required: input.required === true,
    ...(input.default !== undefined && { default: input.default }),
    ...(type === 'select' && { options: options.map(option => String(option ?? '')).filter(Boolean) }),
  };
}
