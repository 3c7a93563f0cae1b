import type { PlandeckAppInput } from '../../records/plandecks.ts';
import { _parseConventionsBlock } from './conventions.ts';

const TYPES = ['text', 'textarea', 'select'] as const;

export function _parseAppInputs(text: string): PlandeckAppInput[] {
  // All others are single words or a list, and whoever writes by hand may put further fields of the input below them.
  const groups = _parseConventionsBlock(text, name => name === 'label');
  if (typeof groups === 'string') return [];
  const inputs: Record<string, string>[] = [];
  for (const group of groups) {
    if (group.key) inputs.push(group);
    // Other programs put a blank line between any two items, which makes a group of each.
    else Object.assign(inputs.at(-1) ?? {}, group);
  }
  return inputs.map(({ key = '', label, type, required, options = '' }) => {
    const known = TYPES.find(name => name === type) ?? 'text';
    return {
      key,
      label: label || key,
      type: known,
      required: required === 'true',
      ...(known === 'select' && { options: splitList(options, /[,，、]/) }),
    };
  });
}

export const splitList = (text: string, separator: string | RegExp = ','): string[] =>
  text
    .split(separator)
    .map(item => item.trim())
    .filter(Boolean);
