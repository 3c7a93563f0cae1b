import type { SelectOption } from '../../records/tables.ts';

/**
 * The options of a select field in the form in which they are kept. They may be given as plain texts; what is no option,
 * or is there already, is left out.
 */
export function normalizeOptions(given: unknown): SelectOption[] | null {
  if (!Array.isArray(given)) return null;
  const options = new Map<string, SelectOption>();
  for (const item of given) {
    const option = readOption(item);
    if (option?.value && !options.has(option.value)) options.set(option.value, option);
  }
  return [...options.values()];
}

/** What is wrong with options that somebody wants to give a field; null when nothing is. */
export function findOptionFault(given: unknown): string | null {
  if (!Array.isArray(given) || given.length === 0) return 'select field requires non-empty options';
  const values = new Set<string>();
  for (const item of given) {
    const option = readOption(item);
    if (!option) return 'select option must be a string or an object {value, meaning?, branch?, terminal?}';
    if (!option.value) return 'select option requires non-empty value';
    if (values.has(option.value)) return `duplicate select option: ${option.value}`;
    values.add(option.value);
  }
  return null;
}

function readOption(item: unknown): SelectOption | null {
  if (typeof item === 'string') return { value: item.trim() };
  if (typeof item !== 'object' || item === null || Array.isArray(item)) return null;
  const { value, meaning, branch, terminal } = item as Record<string, unknown>;
  const text = String(meaning ?? '').trim();
  return {
    value: String(value ?? '').trim(),
    ...(text && { meaning: text }),
    ...(branch ? { branch: true } : {}),
    ...(terminal ? { terminal: true } : {}),
  };
}
