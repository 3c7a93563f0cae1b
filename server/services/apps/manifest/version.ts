import { isRecord } from '../../../shared/isRecord.ts';
import { isV5Ui } from './ui.ts';

/** The oldest form of package that can carry what the app declares. */
export function formatVersionFor(meta: { ui?: unknown; runtime?: unknown; verification?: unknown }): number {
  if (isV5Ui(meta.ui) || isV5Runtime(meta.runtime) || meta.verification) return 5;
  return meta.runtime ? 4 : 3;
}

/** Whether the programs are declared in the form that knows more than one. */
export const isV5Runtime = (runtime: unknown): boolean =>
  isRecord(runtime) && (Array.isArray(runtime.processes) || Array.isArray(runtime.external));
