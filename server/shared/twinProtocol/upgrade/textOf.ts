import type { ShellField } from '../../records/twinShell.ts';
import { canonicalStringify } from '../canonical.ts';

/** A value as text: a text itself, all else as JSON has it. */
export const textOf = (value: unknown): string =>
  typeof value === 'string' ? value : canonicalStringify(value);

export const optionsOf = ({ options }: ShellField): string[] =>
  (options ?? []).map(option => textOf(typeof option === 'string' ? option : option.value));
