import type { AppInput, AppMeta } from '../../../server/shared/records/apps.ts';
import type { Job } from '../../../server/shared/records/jobs.ts';
import type { PublishFields } from '../../shared/api/apps.ts';
import { optionsText, readOptions } from '../../shared/apps/options.ts';

export interface PublishDraft {
  title: string;
  tagline: string;
  themeColor: string;
  buttonText: string;
  inputs: InputDraft[];
}

export interface InputDraft {
  key: string;
  label: string;
  type: AppInput['type'];
  required: boolean;
  /** Parted by commas. */
  options: string;
  /** What else the app has stored of the field. */
  stored?: AppInput;
}

export const newInput = (): InputDraft => ({
  key: '',
  label: '',
  type: 'text',
  required: false,
  options: '',
});

/** The user has begun to describe it, and no step could refer to it. */
export const lacksKey = ({ key, label, options }: InputDraft): boolean =>
  !key.trim() && Boolean(label.trim() || options.trim());

/** Whether two of them have one key: what is typed into one would stand in the other. */
export function sharesKey(inputs: InputDraft[]): boolean {
  const keys = inputs.map(({ key }) => key.trim()).filter(Boolean);
  return new Set(keys).size < keys.length;
}

export function publishDraft({ title, appMeta }: Job): PublishDraft {
  const meta: AppMeta = appMeta ?? {};
  return {
    title: meta.title || title,
    tagline: meta.tagline ?? '',
    themeColor: meta.themeColor ?? '',
    buttonText: meta.buttonText ?? '',
    inputs: (meta.inputs ?? []).map(stored => ({
      key: stored.key ?? '',
      label: stored.label ?? '',
      type: stored.type,
      required: Boolean(stored.required),
      options: optionsText(stored.options),
      stored,
    })),
  };
}

/** What the draft makes of the job; what it doesn't show stays as it is. */
export function publishFields({ inputs, ...texts }: PublishDraft, { appMeta }: Job): PublishFields {
  return {
    ...texts,
    icon: appMeta?.icon ?? '',
    inputs: inputs
      .map(input => ({ ...input, key: input.key.trim() }))
      .filter(({ key }) => key)
      .map(({ key, label, type, required, options, stored }) => ({
        key,
        label: label || key,
        type,
        required,
        ...(type === 'select' && { options: readOptions(options, stored?.options) }),
        ...(stored?.default !== undefined && { default: stored.default }),
      })),
  };
}
