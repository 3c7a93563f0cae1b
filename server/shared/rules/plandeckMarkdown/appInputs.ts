import type { PlandeckAppInput } from '../../records/plandecks.ts';
import { _parseConventionsBlock } from './conventions.ts';

const TYPES = ['text', 'textarea', 'select'] as const;

export function _parseAppInputs(text: string): PlandeckAppInput[] {
  const groups = _parseConventionsBlock(text);
  if (typeof groups === 'string') return [];
  return groups
    .filter(({ key }) => key)
    .map(({ key = '', label, type, required, options = '' }) => {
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
