/*
 * Checks what a package declares as its permissions and hands back a copy that shares nothing with
 * the input. A missing declaration becomes a new default object. Otherwise all problems are
 * collected first, from the shared validator and from two rules for packages, and thrown together
 * as one Refusal.
 */
import { isRecord } from '../../../shared/isRecord.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { validatePermissions } from '../../../shared/validatePermissions.ts';

export type PackagePermissions = Record<string, unknown>;

const defaults = (): PackagePermissions => ({
  fs: [{ path: 'workspace', access: 'read-write' }],
  network: false,
  knowledge: false,
});

/** What a business declares that it may do, without anything of the computer that it was made on. */
export function cleanPermissions(given: unknown): PackagePermissions {
  if (given === undefined || given === null) return defaults();
  const errors: string[] = [];
  validatePermissions(given, errors);
  // The fallback to an empty object lets both checks below run on input that is no record, where
  // they add nothing.
  const { fs, agents } = isRecord(given) ? given : {};
  if (Array.isArray(fs) && fs.some(entry => isRecord(entry) && entry.path !== 'workspace')) {
    errors.push('permissions.fs: 独立业务包只允许 workspace，不携带作者机器的绝对路径');
  }
  if (agents !== undefined) {
    errors.push('permissions.agents: 请使用能力逻辑键，不携带作者 Agent ID');
  }
  if (errors.length > 0) throw new Refusal(400, errors.join('；'), { code: 'INVALID_MAP_PERMISSIONS' });
  return structuredClone(given) as PackagePermissions;
}
